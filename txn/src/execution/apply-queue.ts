import type { ApplyLock } from "../store/apply-locks.ts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

/** Lets one at a time apply to a target: in turn within this executor, and by a lock with a lease against others. */
export class ApplyQueue {
  private readonly runtime: TxnRuntime;
  private readonly holder: string;
  /** For each key, what settles when the last in its queue has ended. */
  private readonly tails = new Map<string, Promise<void>>();

  constructor(runtime: TxnRuntime) {
    this.runtime = runtime;
    this.holder = runtime.newId("exe");
  }

  /** Whether somebody here is working on the target, or waits to. */
  isBusy(key: string): boolean {
    return this.tails.has(key);
  }

  async withApplyLock<T>(key: string, fn: (fencingToken: number) => Promise<T>): Promise<T> {
    const before = this.tails.get(key);
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    this.tails.set(key, ended);
    try {
      await before;
      return await this.locked(key, fn);
    } finally {
      if (this.tails.get(key) === ended) this.tails.delete(key);
      end();
    }
  }

  /** Runs `fn` if nobody works on the target, here or elsewhere. The caller keeps all of it in one transaction. */
  whenIdle(key: string, now: string, fn: () => void): void {
    const lock = this.isBusy(key) ? undefined : this.acquire(key, now);
    if (!lock) return;
    fn();
    this.runtime.store.releaseApplyLock(key, lock.token);
  }

  private async locked<T>(key: string, fn: (fencingToken: number) => Promise<T>): Promise<T> {
    const lock = this.acquire(key, this.runtime.now());
    if (!lock) throw targetBusy(this.runtime, key);
    try {
      return await fn(lock.token);
    } finally {
      this.runtime.store.releaseApplyLock(key, lock.token);
    }
  }

  private acquire(key: string, now: string): ApplyLock | undefined {
    const { store, policy } = this.runtime;
    return store.acquireApplyLock({ key, holder: this.holder, now, leaseMs: policy.apply_lease_ms });
  }
}

/** False once the lease has run out and somebody else has taken the target. */
export function holdsLock({ store }: TxnRuntime, key: string, fencingToken: number): boolean {
  return store.applyLockOf(key)?.token === fencingToken;
}

export function targetBusy({ store }: TxnRuntime, key: string): TxnError {
  const current = store.applyLockOf(key);
  const details = { key, holder: current?.holder ?? null, expires_at: current?.expires_at ?? null };
  return new TxnError("conflict", `同一目标正在施行中，请稍后再试：${key}`, details);
}
