import type { FsTargetKey } from "@quorvane-ai/kiv-fs";

/** Lets one operation at a time have a key, in the order in which they asked. */
export class KeyLocks {
  /** The turn that the next one to ask for a key has to wait for. */
  private readonly tails = new Map<FsTargetKey, Promise<void>>();

  /** Runs an operation that holds all the keys. It must not ask for any of them again. */
  withLocks<T>(keys: readonly FsTargetKey[], operation: () => Promise<T>): Promise<T> {
    // Everybody takes keys in the same order, so there is no deadlock.
    return this.take([...new Set(keys)].sort(), operation);
  }

  private async take<T>([key, ...others]: FsTargetKey[], operation: () => Promise<T>): Promise<T> {
    if (key === undefined) return operation();
    const before = this.tails.get(key);
    const turn = (async () => {
      await before;
      return this.take(others, operation);
    })();
    const tail = turn.then(ignore, ignore); // Its failure is the caller's, not that of those who wait.
    this.tails.set(key, tail);
    try {
      return await turn;
    } finally {
      if (this.tails.get(key) === tail) this.tails.delete(key);
    }
  }
}

function ignore(): void {}
