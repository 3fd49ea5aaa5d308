/*
 * Keeps decisions about duplicate organizations as JSON in one SQL table, a row for each id. The
 * three statements are prepared once, when the store is created, and its methods reuse them.
 */
import type { DuplicateDecision } from "@plenvaro/api";
import type { Migration, Store } from "@plenvaro/core";

export const PAIRS_FILE = "org-duplicates.db";

export const PAIRS_MIGRATIONS: readonly Migration[] = [
  { version: 1, sql: "CREATE TABLE org_duplicate_pairs (id TEXT PRIMARY KEY, json TEXT NOT NULL);" },
];

export interface PairStore {
  get(id: string): DuplicateDecision | undefined;
  /** By id. */
  list(): DuplicateDecision[];
  put(decision: DuplicateDecision): void;
}

export function createPairStore(store: Store): PairStore {
  const byId = store.prepare<{ json: string }>("SELECT json FROM org_duplicate_pairs WHERE id = ?");
  const all = store.prepare<{ json: string }>("SELECT json FROM org_duplicate_pairs ORDER BY id");
  const put = store.prepare("INSERT OR REPLACE INTO org_duplicate_pairs (id, json) VALUES (?, ?)");
  const decisionOf = ({ json }: { json: string }) => JSON.parse(json) as DuplicateDecision;
  return {
    // An id without a row gives an empty list, whose first element is undefined, so no separate
    // check is needed.
    get: (id) => byId.all(id).map(decisionOf)[0],
    list: () => all.all().map(decisionOf),
    put: (decision) => void put.run(decision.id, JSON.stringify(decision)),
  };
}
