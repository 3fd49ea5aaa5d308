/*
 * Keeps two records of automation fires in SQLite: a count per position and day, which the daily
 * limit reads, and a short log per task, from which the patrol judges streaks. Both trim
 * themselves as they are written, so no separate cleanup is needed.
 */
import type { Store } from "@plenvaro/core";

/**
 * Must stay at least as large as the streak that the patrol looks for, or no streak could be
 * found.
 */
export const FIRE_LOG_KEEP = 20;
const DAYS_KEPT = 7;

/** Days are written YYYY-MM-DD. */
export interface FireCounter {
  count(assignment_id: string, day: string): number;
  bump(assignment_id: string, day: string): number;
}

export type FireRow = {
  /** The same when a crash repeats the fire. */
  id: string;
  task_id: string;
  /** When it was due. */
  at: string;
} & ({ outcome: "ok"; run_id: string; matter_id: string } | { outcome: "failed"; error: string });

export interface FireLog {
  record(row: FireRow): void;
  /** The newest first. */
  recent(task_id: string, n: number): FireRow[];
  reset(task_id: string): void;
}

export function sqliteFireCounter(file: Store): FireCounter {
  const read = file.prepare<{ count: number }>(
    "SELECT count FROM automation_fires WHERE assignment_id = ? AND day = ?",
  );
  // The first fire of a day inserts 1, and later ones add to it.
  const add = file.prepare("INSERT INTO automation_fires VALUES (?, ?, 1) ON CONFLICT DO UPDATE SET count = count + 1");
  const dropBefore = file.prepare("DELETE FROM automation_fires WHERE day < ?");
  const count = (assignment_id: string, day: string): number => read.get(assignment_id, day)?.count ?? 0;
  return {
    count,
    bump(assignment_id, day) {
      add.run(assignment_id, day);
      // The cut is exclusive and covers all positions: a bump on the 10th deletes days before the
      // 3rd and keeps the 3rd.
      dropBefore.run(Temporal.PlainDate.from(day).subtract({ days: DAYS_KEPT }).toString());
      return count(assignment_id, day);
    },
  };
}

export function sqliteFireLog(file: Store): FireLog {
  const rows = file.records("fire_log", ({ task_id }: FireRow) => ({ task_id }));
  const drop = (old: FireRow[]): void => old.forEach(({ id }) => rows.remove(id));
  return {
    record: (row) =>
      file.transaction(() => {
        rows.put(row);
        // Rows come oldest first, so with 21 rows the slice holds the one oldest, and with 20 or
        // fewer it is empty.
        drop(rows.list({ task_id: row.task_id }).slice(0, -FIRE_LOG_KEEP));
      }),
    recent: (task_id, n) => rows.list({ task_id }).reverse().slice(0, n),
    reset: (task_id) => file.transaction(() => drop(rows.list({ task_id }))),
  };
}
