import type { Migration, Store } from "@plenvaro/core";

export const PROGRESS_FILE = "progress.sqlite";

export const PROGRESS_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE progress (
        worker TEXT NOT NULL, workspace_id TEXT NOT NULL, mark TEXT NOT NULL,
        PRIMARY KEY (worker, workspace_id)) WITHOUT ROWID;`,
  },
];

/** In place of a brand: where a worker begins in every brand, also in those that are added later. */
const BEGINNING = "";

/** How far one listener has got in each brand: the id of an event. */
export interface Progress {
  markIn(workspace_id: string): string;
  advance(workspace_id: string, mark: string): void;
}

/** `beginning` counts only when the worker is new. */
export function progressOf(store: Store, worker: string, beginning: string): Progress {
  const find = store.prepare<{ mark: string }>("SELECT mark FROM progress WHERE worker = ? AND workspace_id = ?");
  const put = store.prepare("INSERT OR REPLACE INTO progress (worker, workspace_id, mark) VALUES (?, ?, ?)");
  const known = find.get(worker, BEGINNING)?.mark;
  if (known === undefined) put.run(worker, BEGINNING, beginning);
  return {
    markIn: (workspace_id) => find.get(worker, workspace_id)?.mark ?? known ?? beginning,
    advance: (workspace_id, mark) => void put.run(worker, workspace_id, mark),
  };
}
