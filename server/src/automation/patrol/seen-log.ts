/*
 * Remembers in SQLite what the patrol has reported and in which state, for thirty days. Reads
 * ignore older entries, and writes delete them.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { Store } from "@plenvaro/core";

const KEPT_MS = 30 * DAY_MS;

interface Seen {
  at: string;
  sig: string;
}

/** What the patrol has reported, and in which state. After thirty days a finding is new again. */
export interface SeenLog {
  get(key: string): Seen | undefined;
  set(key: string, seen: Seen): void;
  forget(key: string): void;
}

export function sqliteSeenLog(file: Store, now: () => string): SeenLog {
  // Times are compared as text, so stored times need the same ISO form that toISOString gives.
  const read = file.prepare<Seen>("SELECT at, sig FROM patrol_seen WHERE key = ? AND at >= ?");
  const write = file.prepare("INSERT OR REPLACE INTO patrol_seen VALUES (?, ?, ?)");
  const remove = file.prepare("DELETE FROM patrol_seen WHERE key = ?");
  const dropBefore = file.prepare("DELETE FROM patrol_seen WHERE at < ?");
  const oldest = (): string => new Date(Date.parse(now()) - KEPT_MS).toISOString();
  return {
    get: (key) => read.get(key, oldest()),
    set(key, { at, sig }) {
      // Replacing the row also renews its time, so the thirty days start again with each report.
      write.run(key, at, sig);
      dropBefore.run(oldest());
    },
    forget: (key) => void remove.run(key),
  };
}
