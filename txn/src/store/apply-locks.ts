import type { Store } from "@plenvaro/core";

export interface ApplyLock {
  key: string;
  holder: string;
  /** The fencing number: 1 for the first holder of a key, and one more for each that follows. */
  token: number;
  acquired_at: string;
  expires_at: string;
}

export interface ApplyLockRequest {
  key: string;
  holder: string;
  now: string;
  leaseMs: number;
}

/** The row of a lock. It has no holder while the lock is free. */
type LockRow = Omit<ApplyLock, "holder"> & { holder: string | null };

/** Keeps every target to one executor, across processes. A row stays when its lock is free, for its number. */
export class ApplyLocks {
  private readonly store: Store;
  private readonly select;
  private readonly upsert;
  private readonly free;

  constructor(store: Store) {
    this.store = store;
    this.select = store.prepare<LockRow>(
      "SELECT key, holder, token, acquired_at, expires_at FROM apply_locks WHERE key = ?",
    );
    this.upsert = store.prepare(
      "INSERT OR REPLACE INTO apply_locks (key, holder, token, acquired_at, expires_at) VALUES (?, ?, ?, ?, ?)",
    );
    this.free = store.prepare("UPDATE apply_locks SET holder = NULL WHERE key = ? AND token = ?");
  }

  /** Nothing while somebody holds the lock, whoever asks. */
  acquire({ key, holder, now, leaseMs }: ApplyLockRequest): ApplyLock | undefined {
    return this.store.transaction(() => {
      const last = this.select.get(key);
      if (last && isLive(last, now)) return undefined;
      const expires_at = new Date(Date.parse(now) + leaseMs).toISOString();
      const lock: ApplyLock = { key, holder, token: (last?.token ?? 0) + 1, acquired_at: now, expires_at };
      this.upsert.run(lock.key, lock.holder, lock.token, lock.acquired_at, lock.expires_at);
      return lock;
    });
  }

  current(key: string): ApplyLock | undefined {
    const lock = this.select.get(key);
    return lock && lock.holder !== null ? { ...lock, holder: lock.holder } : undefined;
  }

  /** Leaves alone what another holder took over. */
  release(key: string, token: number): void {
    this.free.run(key, token);
  }

  releaseAll(): void {
    this.store.prepare("UPDATE apply_locks SET holder = NULL WHERE holder IS NOT NULL").run();
  }
}

function isLive({ holder, acquired_at, expires_at }: LockRow, now: string): boolean {
  const [start, end, at] = [Date.parse(acquired_at), Date.parse(expires_at), Date.parse(now)];
  // The clock was set back since. Until it catches up, a holder that died would keep everybody else off.
  const isFromFuture = start - at >= end - start;
  return holder !== null && end > at && !isFromFuture;
}
