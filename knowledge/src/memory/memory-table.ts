/*
 * Stores the memory entries in a SQLite table and keeps a full-text index beside it. A change to
 * an entry's text or state goes through `put`, `setColumns` or `deleteRows`, which write the row
 * and then call `ftsSync` in one transaction, so that table and index stay in step. Reads turn
 * rows into items with `itemOf`, and the two searches ask the index for the live entries of one
 * brand. Rows without an `entry_id` are facts about subjects, and the entry queries leave them
 * out.
 */
import { placesFor, type Clock, type SqlParameter, type SyncDb } from "@plenvaro/core";
import { KnowledgeError } from "../knowledge-error.ts";
import { ngramText, ngramTokens } from "../ngrams.ts";
import type { MemoryItem, MemoryStatus, MemoryTier } from "./memory-item.ts";
import { itemOf, MEMORY_NEVER_EXPIRES, type MemoryItemInput, type MemoryRow, rowOf } from "./memory-rows.ts";

interface LayerFilter {
  tier?: MemoryTier;
  scope_id?: string;
}

/**
 * Status and expiry are missing here because they have methods of their own.
 */
export type MemoryPatch = Partial<
  Pick<MemoryItem, "body" | "heading" | "kind" | "source" | "reason" | "by" | "origin" | "pinned" | "priority">
>;

/**
 * `seq` is also the rowid in the full-text index, which ties the two tables together.
 */
type StoredRow = MemoryRow & { seq: number };

const DEFAULT_SEARCH_LIMIT = 20;
const MOST_QUERY_TOKENS = 200;
/**
 * Shared by `ftsSync` and `rebuildFts`, so that both agree on which rows belong in the index.
 */
const INDEXED = "state IN ('live', 'pending')";
/**
 * CROSS JOIN makes SQLite run the text match first and then look up each row by `seq`. Pending
 * rows are indexed too, so the state is checked here. The text ends inside the WHERE clause, so
 * that a caller can append further AND conditions.
 */
const LIVE_MATCHES = `
  FROM memory_facts_fts CROSS JOIN memory_facts ON seq = memory_facts_fts.rowid
  WHERE memory_facts_fts MATCH ? AND workspace_id = ? AND entry_id IS NOT NULL AND state = 'live'`;

/** The memory entries of all brands. The full-text index holds exactly the rows that are live or pending. */
export class MemoryTable {
  private readonly db: SyncDb;
  private readonly clock: Clock;

  constructor(db: SyncDb, clock: Clock) {
    this.db = db;
    this.clock = clock;
  }

  /** Keeps all the changes that `work` makes, or none. */
  transaction<Result>(work: () => Result): Result {
    return this.db.transaction(work);
  }

  /** Oldest first. Only live ones, unless the filter says otherwise. */
  list(
    workspace_id: string,
    filter: LayerFilter & { status?: MemoryStatus | readonly MemoryStatus[] } = {},
  ): MemoryItem[] {
    // One status or a list of them both end up as a flat list.
    const states = [filter.status ?? "live"].flat();
    const layer = layerCondition(filter);
    const query = `
      SELECT * FROM memory_facts
      WHERE workspace_id = ? AND entry_id IS NOT NULL AND state IN (${placesFor(states)}) ${layer.sql}
      ORDER BY written_at, seq`;
    return this.db
      .prepare<MemoryRow>(query)
      .all(workspace_id, ...states, ...layer.parameters)
      .map(itemOf);
  }

  get(workspace_id: string, id: string): MemoryItem | undefined {
    const row = this.row(workspace_id, id);
    return row && itemOf(row);
  }

  /** Inserts the item, or overwrites the brand's entry of the same id. */
  put(item: MemoryItemInput): MemoryItem {
    // `rowOf` fills every column, so an overwrite replaces the whole entry: what the input leaves
    // out falls back to its default, not to the stored value.
    const row = rowOf(item, this.clock.now());
    const columns = Object.keys(row);
    // An overwrite keeps the old `seq`, so RETURNING is what tells which row to index in either
    // case.
    const upsert = `
      INSERT INTO memory_facts (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})
      ON CONFLICT (workspace_id, entry_id) DO UPDATE SET ${columns.map((name) => `${name} = excluded.${name}`).join(", ")}
      RETURNING seq`;
    this.db.transaction(() => {
      const written = this.db.prepare<{ seq: number }>(upsert).all(...(Object.values(row) as SqlParameter[]));
      for (const { seq } of written) this.ftsSync(seq);
    });
    return itemOf(row);
  }

  update(workspace_id: string, id: string, patch: MemoryPatch): MemoryItem | undefined {
    const current = this.get(workspace_id, id);
    if (!current) return undefined;
    // Undefined means unchanged, so a patch can't clear a heading or a reason. The priority is
    // kept too, even when the source changes: an AI entry at 50 that becomes "human" stays at 50
    // unless the patch names another.
    const { body = current.body, heading = current.heading, kind = current.kind, source = current.source } = patch;
    const { reason = current.reason, by = current.by, origin = current.origin } = patch;
    const { pinned = current.pinned, priority = current.priority } = patch;
    assertNotBlank(body);
    const updated_at = this.clock.now();
    return this.put({ ...current, body, heading, kind, source, reason, by, origin, pinned, priority, updated_at });
  }

  /** Null: never. */
  setExpiry(workspace_id: string, id: string, expires_at: string | null): MemoryItem | undefined {
    return this.setColumns(workspace_id, id, { expires_at: expires_at ?? MEMORY_NEVER_EXPIRES });
  }

  /** One that is superseded already keeps its time and its replacement. */
  supersede(workspace_id: string, id: string, options: { by_id?: string; at?: string } = {}): MemoryItem | undefined {
    // An unknown id passes this check, and `setColumns` then gives undefined.
    const current = this.get(workspace_id, id);
    if (current?.status === "superseded") return current;
    const { by_id: superseded_by = null, at = this.clock.now() } = options;
    return this.setColumns(workspace_id, id, { state: "superseded", superseded_by, superseded_at: at, updated_at: at });
  }

  /**
   * Whatever the status, the replacement and its time are cleared; `supersede` is the method that
   * records them.
   */
  setStatus(workspace_id: string, id: string, status: MemoryStatus): MemoryItem | undefined {
    return this.setColumns(workspace_id, id, { state: status, superseded_by: null, superseded_at: null });
  }

  /** For good. Gives the item as it was. */
  remove(workspace_id: string, id: string): MemoryItem | undefined {
    // Read before the delete, since the item can't be given back afterwards.
    const row = this.row(workspace_id, id);
    if (row) this.deleteRows([row]);
    return row && itemOf(row);
  }

  /** Once for each prompt, with the entries that went into it. */
  markUsed(workspace_id: string, ids: readonly string[], at: string): number {
    if (ids.length === 0) return 0;
    // The ids travel as one JSON parameter, and an id listed twice still counts once. `updated_at`
    // stays, as use is no change, and neither text nor state moves, so the index needs no sync.
    const mark = `
      UPDATE memory_facts SET last_used_at = ?, used_count = used_count + 1
      WHERE workspace_id = ? AND entry_id IN (SELECT value FROM json_each(?))`;
    return this.db.prepare(mark).run(at, workspace_id, JSON.stringify(ids)).changes;
  }

  /** The live entries that share a token with the query, best first. */
  search(
    workspace_id: string,
    query: string,
    options: LayerFilter & { limit?: number } = {},
  ): { item: MemoryItem; score: number }[] {
    const tokens = [...new Set(ngramTokens(query))].slice(0, MOST_QUERY_TOKENS);
    if (tokens.length === 0) return [];
    // The index holds Chinese in pairs, so one character is found as the start of a pair.
    const match = tokens.map((token) => ngramPhrase(token) + (token.length === 1 ? " *" : "")).join(" OR ");
    const layer = layerCondition(options);
    // `bm25` gives lower numbers to better matches, so the sign is turned to make larger better.
    // Equal scores go by age of the row.
    return this.db
      .prepare<MemoryRow & { score: number }>(
        `SELECT memory_facts.*, -bm25(memory_facts_fts) AS score ${LIVE_MATCHES} ${layer.sql} ORDER BY score DESC, seq LIMIT ?`,
      )
      .all(match, workspace_id, ...layer.parameters, options.limit ?? DEFAULT_SEARCH_LIMIT)
      .map((row) => ({ item: itemOf(row), score: row.score }));
  }

  /** The relevance of each live entry that holds one of these n-gram tokens, by entry id. Larger is better. */
  scoreTokens(workspace_id: string, tokens: readonly string[]): Map<string, number> {
    // Unlike `search`, this takes tokens that are already cut, matches each one whole and sets no
    // limit. An entry without a match is absent from the map.
    const match = [...new Set(tokens)].filter(Boolean).map(ngramPhrase).join(" OR ");
    if (match === "") return new Map();
    const rows = this.db
      .prepare<{ entry_id: string; score: number }>(`SELECT entry_id, -bm25(memory_facts_fts) AS score ${LIVE_MATCHES}`)
      .all(match, workspace_id);
    return new Map(rows.map(({ entry_id, score }) => [entry_id, score]));
  }

  /**
   * Writes the whole row anew, so a call without a detail stores an empty one.
   */
  setMigrationState(workspace_id: string, source: string, state: string, detail = ""): void {
    this.db
      .prepare(
        "REPLACE INTO memory_migrations (workspace_id, source, state, detail, updated_at) VALUES (?, ?, ?, ?, ?)",
      )
      .run(workspace_id, source, state, detail, this.clock.now());
  }

  /** Takes back what a migration wrote into these tiers, and nothing that was written meanwhile. */
  clearMigrated(workspace_id: string, tiers: readonly MemoryTier[]): number {
    // `update` writes the entry through `put`, which resets the mark, so an edited entry stays. A
    // change through `setColumns`, such as a new expiry, keeps the mark, and that entry is
    // deleted.
    const query = `
      SELECT seq FROM memory_facts
      WHERE workspace_id = ? AND entry_id IS NOT NULL AND migrated = 1 AND tier IN (SELECT value FROM json_each(?))`;
    const rows = this.db.prepare<{ seq: number }>(query).all(workspace_id, JSON.stringify(tiers));
    this.deleteRows(rows);
    return rows.length;
  }

  rebuildFts(): number {
    // In one transaction, so a failure halfway leaves the former index in place.
    return this.db.transaction(() => {
      this.db.exec("DELETE FROM memory_facts_fts");
      const rows = this.db.prepare<{ seq: number }>(`SELECT seq FROM memory_facts WHERE ${INDEXED} ORDER BY seq`).all();
      for (const { seq } of rows) this.ftsSync(seq);
      return rows.length;
    });
  }

  /**
   * Has to run after each insert, delete, or change of text or state, for subject facts as well.
   * It drops the index row and adds it again only if the table still holds a live or pending one,
   * so a repeated call does no harm.
   */
  ftsSync(seq: number): void {
    this.db.prepare("DELETE FROM memory_facts_fts WHERE rowid = ?").run(seq);
    const row = this.db
      .prepare<{ value: string }>(`SELECT value FROM memory_facts WHERE seq = ? AND ${INDEXED}`)
      .get(seq);
    if (!row) return;
    const insert = "INSERT INTO memory_facts_fts (rowid, text, ngram) VALUES (?, ?, ?)";
    this.db.prepare(insert).run(seq, row.value, ngramText(row.value));
  }

  private row(workspace_id: string, id: string): StoredRow | undefined {
    const query = "SELECT * FROM memory_facts WHERE workspace_id = ? AND entry_id = ?";
    return this.db.prepare<StoredRow>(query).get(workspace_id, id);
  }

  /**
   * The column names go into the SQL text, so they must come from code, not from input.
   */
  private setColumns(workspace_id: string, id: string, columns: Partial<MemoryRow>): MemoryItem | undefined {
    const row = this.row(workspace_id, id);
    if (!row) return undefined;
    // The caller's columns come last, so that `supersede` can set its own `updated_at`.
    const changes = { updated_at: this.clock.now(), ...columns };
    const assignments = Object.keys(changes).map((name) => `${name} = ?`);
    this.db.transaction(() => {
      this.db
        .prepare(`UPDATE memory_facts SET ${assignments.join(", ")} WHERE seq = ?`)
        .run(...Object.values(changes), row.seq);
      this.ftsSync(row.seq);
    });
    return itemOf({ ...row, ...changes });
  }

  private deleteRows(rows: readonly { seq: number }[]): void {
    this.db.transaction(() => {
      for (const { seq } of rows) {
        // The row goes first: `ftsSync` looks at the table, and would index a row that is still
        // there.
        this.db.prepare("DELETE FROM memory_facts WHERE seq = ?").run(seq);
        this.ftsSync(seq);
      }
    });
  }
}

export function assertNotBlank(body: string): void {
  if (body.trim() === "") throw new KnowledgeError("invalid_input", "记忆条目不能是空的");
}

/**
 * The parameters keep the order of the placeholders: `{ tier: "role" }` gives " AND tier = ?" with
 * ["role"]. Only undefined drops a condition; an empty `scope_id` still filters.
 */
function layerCondition({ tier, scope_id }: LayerFilter): { sql: string; parameters: string[] } {
  return {
    sql: (tier === undefined ? "" : " AND tier = ?") + (scope_id === undefined ? "" : " AND subject_id = ?"),
    parameters: [tier, scope_id].filter((value) => value !== undefined),
  };
}

/** Quoted, so that nothing in it is read as query syntax. */
function ngramPhrase(token: string): string {
  return `ngram : "${token.replaceAll('"', '""')}"`;
}
