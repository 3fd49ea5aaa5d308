/*
 * Stores joins, and the shops they brought, in two tables of one shared file. `joinStoreOf` ties
 * its reads to one workspace, so a brand gets only its own rows. A record follows the join through
 * its life: `payload` is set at the start, `result` is added when the join is carried out, and
 * `left` when it is undone on the strength of that `result`.
 */
import type { JoinLeft, JoinView } from "@plenvaro/api";
import type { JoinComparison, OrgObject, StoreRangeRow } from "@plenvaro/catalog";
import type { Migration, Store } from "@plenvaro/core";

export const JOINS_FILE = "joins.sqlite";

export const JOINS_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE joins (id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX joins_by_brand ON joins (workspace_id);

      -- Shops are derived from where they are used. One that a join brought may not be used anywhere yet.
      CREATE TABLE join_store_ranges (
        workspace_id TEXT NOT NULL,
        key TEXT NOT NULL,
        json TEXT NOT NULL,
        PRIMARY KEY (workspace_id, key)
      );
    `,
  },
];

export interface JoinRecord extends Pick<JoinView, "id" | "status" | "summary" | "created_at" | "approval_id"> {
  workspace_id: string;
  /** As the card showed it, which is what an approval is for. */
  payload: {
    person_id: string;
    source_workspace_id: string;
    objects: JoinComparison<OrgObject>[];
    /** The rows of the shops among `objects`. */
    stores: StoreRangeRow[];
    connections: { connection_id: string; label: string; transfer: boolean }[];
  };
  /**
   * Written before the assignments are changed, then read by a repeated completion and by leaving.
   * Its presence doesn't mean that the join went through; `status` tells that.
   */
  result?: { aliases: Alias[]; carried: Carried[]; transferred: string[] };
  left?: JoinLeft;
}

/** The company's object `to` stands for the person's own, `from`. */
export interface Alias {
  /**
   * Shops have no alias, since folding puts them into `join_store_ranges` instead.
   */
  kind: "range_group" | "product_line";
  from: string;
  to: string;
}

/** The company's objects that a join added to one of the person's assignments there. */
export interface Carried {
  assignment_id: string;
  /**
   * Holds only what the assignment lacked when the join was carried out, so leaving can remove
   * these ids without taking what was held before.
   */
  range_groups: string[];
  product_lines: string[];
}

export type JoinStore = ReturnType<typeof joinStoreOf>;

/** One brand's share of the file. */
export function joinStoreOf(store: Store, workspace_id: string) {
  const records = store.records("joins", (record: JoinRecord) => ({ workspace_id: record.workspace_id }));
  return {
    list: () => records.list({ workspace_id }),
    put: (record: JoinRecord) => records.put(record),

    get(id: string): JoinRecord | undefined {
      const record = records.get(id);
      // The lookup by id covers all brands in the file, so a join of another brand has to be held
      // back here.
      return record?.workspace_id === workspace_id ? record : undefined;
    },

    storeRanges: () =>
      store
        .prepare<{ json: string }>("SELECT json FROM join_store_ranges WHERE workspace_id = ? ORDER BY key")
        .all(workspace_id)
        .map(({ json }) => JSON.parse(json) as StoreRangeRow),

    putStoreRange(key: string, row: StoreRangeRow): void {
      // A shop that is folded again under the same key replaces its row, so a repeated completion
      // leaves no duplicate.
      store
        .prepare("INSERT OR REPLACE INTO join_store_ranges (workspace_id, key, json) VALUES (?, ?, ?)")
        .run(workspace_id, key, JSON.stringify(row));
    },
  };
}
