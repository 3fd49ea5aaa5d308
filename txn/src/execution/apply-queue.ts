import { ApplySlots } from "./apply-slots.ts";
import type { ApplyLock } from "../store/apply-locks.ts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

/**
 * Decides when an apply may run. It waits for its target's turn in this executor, then for a slot, and only then takes the
 * target's lock, whose lease keeps other executors off. So a crash leaves no lock behind for what was still waiting.
 */
export class ApplyQueue {
  private readonly runtime: TxnRuntime;
  private readonly holder: string;
  private readonly slots: ApplySlots;
  /** For each key, what settles when the last in its queue has ended. */
  private readonly tails = new Map<string, Promise<void>>();

  constructor(runtime: TxnRuntime) {
    this.runtime = runtime;
    this.holder = runtime.newId("exe");
    this.slots = new ApplySlots(runtime.policy.max_concurrent_applies);
  }

  /** Whether somebody here is working on the target, waits to, or has a result for it that isn't stored yet. */
  isBusy(key: string): boolean {
    return this.tails.has(key) || this.runtime.unstoredResults.tokensOf(key).length > 0;
  }

  withApplyLock<T>(key: string, fn: (fencingToken: number) => Promise<T>): Promise<T> {
    return this.inTurn(key, () => this.locked(key, fn));
  }

  /** Runs `fn` with a slot and the target's lock. It must be the target's turn. */
  inSlot<T>(key: string, fn: (fencingToken: number) => Promise<T>, signal?: AbortSignal): Promise<T> {
    return this.slots.run(() => this.locked(key, fn), signal);
  }

  /** Runs `fn` after the earlier calls for the target. One that had to wait fails if the signal has fired meanwhile. */
  async inTurn<T>(key: string, fn: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    const before = this.tails.get(key);
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    this.tails.set(key, ended);
    try {
      if (before) {
        await before;
        signal?.throwIfAborted();
      }
      return await fn();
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
    const { store, unstoredResults } = this.runtime;
    const lock = unstoredResults.tokensOf(key).length > 0 ? undefined : this.acquire(key, this.runtime.now());
    if (!lock) throw targetBusy(this.runtime, key);
    try {
      return await fn(lock.token);
    } finally {
      if (!unstoredResults.tokensOf(key).includes(lock.token)) store.releaseApplyLock(key, lock.token);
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
