import { HarnessError, messageOf } from "@quorvane-ai/kiv-error";
import type { ApplyLock } from "../store/apply-locks.ts";
import type { SqliteTxnStore } from "../store/txn-store.ts";

/** The lock under which an attempt was made. */
export type HeldLock = Pick<ApplyLock, "key" | "token">;

/** An attempt has ended, and its result could not be stored yet. */
export class UnstoredResultError extends HarnessError {
  constructor({ key }: HeldLock, cause: unknown) {
    const reason = messageOf(cause);
    super(`施行的结果没能存下来，下一轮会再存：${key}（${reason}）`, "result_not_stored");
    this.cause = cause;
  }
}

/**
 * Results that the database refused, kept until it takes them. Their targets stay locked meanwhile, so that nobody takes
 * the attempt for one that a crash interrupted.
 */
export class UnstoredResults {
  private readonly store: SqliteTxnStore;
  private readonly kept = new Map<HeldLock, () => Promise<unknown>>();

  constructor(store: SqliteTxnStore) {
    this.store = store;
  }

  /** Stores a result with `write`. If that fails, it is kept for `storeAll`, and this fails too. */
  async storeOrKeep<T>(lock: HeldLock, write: () => Promise<T>): Promise<T> {
    try {
      return await write();
    } catch (error) {
      this.kept.set({ ...lock }, write);
      throw new UnstoredResultError(lock, error);
    }
  }

  /** The fencing tokens of the attempts on this target whose results are kept. */
  tokensOf(key: string): number[] {
    return [...this.kept.keys()].filter((lock) => lock.key === key).map(({ token }) => token);
  }

  /** Tries to store every result again. Gives the failures. */
  async storeAll(): Promise<UnstoredResultError[]> {
    const failures: UnstoredResultError[] = [];
    for (const [lock, write] of this.kept) {
      try {
        await write();
        this.store.releaseApplyLock(lock.key, lock.token);
        this.kept.delete(lock);
      } catch (error) {
        failures.push(new UnstoredResultError(lock, error));
      }
    }
    return failures;
  }
}
