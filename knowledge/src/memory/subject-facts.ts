import { createHash } from "node:crypto";
import type { Clock, SyncDb } from "@plenvaro/core";
import { MEMORY_NEVER_EXPIRES } from "./memory-rows.ts";
import { assertNotBlank, MemoryTable } from "./memory-table.ts";

export interface MemorySubject {
  type: string;
  id: string;
}

/** A key and a value that are remembered about somebody or something. */
export interface SubjectFact {
  key: string;
  value: string;
  /** "constraint", "context" and others. */
  category: string;
  source_run_hash: string;
  expires_at: string;
  written_at: string;
}

/** Without a workspace it is the store's own, and where the store has none, every one. */
interface InWorkspace {
  workspace_id?: string;
}

type FactRow = SubjectFact & { seq: number; workspace_id: string };

const MEMORY_RECALL_CAP = 20;
const NO_RUN = "000000000000";
const TOMBSTONE = "[forgotten]";
const NOT_PERSONAL = "tier IS NOT 'personal'";

/**
 * The facts about subjects, which share their table with the memory entries. What offboarding asks of it gives counts
 * and numbers of rows only: an administrator can move or destroy a person's memory, but has no way to read it.
 */
export class SqliteMemoryStore {
  readonly table: MemoryTable;
  private readonly db: SyncDb;
  private readonly clock: Clock;
  private readonly workspace_id: string | undefined;

  constructor(db: SyncDb, { clock, workspace_id }: { clock: Clock } & InWorkspace) {
    this.db = db;
    this.clock = clock;
    this.workspace_id = workspace_id;
    this.table = new MemoryTable(db, clock);
  }

  /** Takes the place of a live fact with the same key. */
  remember(
    subject: MemorySubject,
    fact: Pick<SubjectFact, "key" | "value"> & { category?: string; expires_at?: string; run_id?: string },
    options: InWorkspace = {},
  ): void {
    const { key, value, category = "context", expires_at = MEMORY_NEVER_EXPIRES, run_id } = fact;
    assertNotBlank(value);
    const workspace_id = this.workspaceOf(options) ?? "";
    const source_run_hash = run_id ? createHash("sha256").update(run_id).digest("hex").slice(0, 12) : NO_RUN;
    this.db.transaction(() => {
      this.setState(this.liveWithKey(subject, key, { workspace_id }), "superseded");
      this.insert(subject, { workspace_id, key, value, category, source_run_hash, expires_at }, "live");
    });
  }

  /** Newest first, the constraints before the rest. The cap never cuts a constraint. */
  recall(subject: MemorySubject, options: InWorkspace & { cap?: number } = {}): SubjectFact[] {
    const live = this.rows(subject, options, `state = 'live' AND ${NOT_PERSONAL} AND expires_at > ?`, this.clock.now());
    const constraints = live.filter(({ category }) => category === "constraint");
    const room = Math.max(0, (options.cap ?? MEMORY_RECALL_CAP) - constraints.length);
    const others = live.filter(({ category }) => category !== "constraint").slice(0, room);
    return [...constraints, ...others].map(({ seq: _seq, workspace_id: _brand, ...fact }) => fact);
  }

  /** Leaves a tombstone, even where nothing had that key. */
  forget(subject: MemorySubject, key: string, options: InWorkspace = {}): void {
    const rows = this.liveWithKey(subject, key, options);
    const { workspace_id = this.workspaceOf(options) ?? "", source_run_hash = NO_RUN } = rows[0] ?? {};
    const tombstone = { key, value: TOMBSTONE, category: "context", expires_at: this.clock.now() };
    this.db.transaction(() => {
      this.setState(rows, "forgotten");
      this.insert(subject, { ...tombstone, workspace_id, source_run_hash }, "forgotten");
    });
  }

  /** What was forgotten and when, in that order, so that an agent can truthfully say so. */
  revocations(subject: MemorySubject, options: InWorkspace = {}): { key: string; at: string }[] {
    return this.rows(subject, options, "state = 'forgotten' AND value = ?", TOMBSTONE)
      .sort((a, b) => a.seq - b.seq)
      .map(({ key, written_at: at }) => ({ key, at }));
  }

  /** Of the live rows in all workspaces, expired or not. Those that aren't this workspace's count as personal. */
  countSubject(subject: MemorySubject, options: InWorkspace = {}): { total: number; work: number; personal: number } {
    const query =
      "SELECT count(*) AS total FROM memory_facts WHERE subject_type = ? AND subject_id = ? AND state = 'live'";
    const total = this.db.prepare<{ total: number }>(query).get(subject.type, subject.id)?.total ?? 0;
    const work = this.workRows(subject, options).length;
    return { total, work, personal: total - work };
  }

  /** The numbers of the live rows that would follow the company. */
  workRows(subject: MemorySubject, options: InWorkspace = {}): number[] {
    if (this.workspaceOf(options) === undefined) return [];
    return this.rows(subject, options, `state = 'live' AND ${NOT_PERSONAL}`).map(({ seq }) => seq);
  }

  /** Personal rows and those of other workspaces stay. */
  migrateSubject(from: MemorySubject, to: MemorySubject, options: InWorkspace = {}): number {
    const workspace_id = this.workspaceOf(options);
    if (workspace_id === undefined) return 0;
    const move = `
      UPDATE memory_facts SET subject_type = ?, subject_id = ?
      WHERE subject_type = ? AND subject_id = ? AND workspace_id = ? AND ${NOT_PERSONAL}`;
    return this.db.prepare(move).run(to.type, to.id, from.type, from.id, workspace_id).changes;
  }

  /** For good, in whatever state. Gives how many rows there were. */
  eraseSubject(subject: MemorySubject, options: InWorkspace = {}): number {
    const rows = this.rows(subject, options, "TRUE");
    this.db.transaction(() => {
      for (const { seq } of rows) {
        this.db.prepare("DELETE FROM memory_facts WHERE seq = ?").run(seq);
        this.table.ftsSync(seq);
      }
    });
    return rows.length;
  }

  private workspaceOf(options: InWorkspace): string | undefined {
    return options.workspace_id ?? this.workspace_id;
  }

  private liveWithKey(subject: MemorySubject, key: string, options: InWorkspace): FactRow[] {
    return this.rows(subject, options, `state = 'live' AND ${NOT_PERSONAL} AND key = ?`, key);
  }

  /** Newest first. */
  private rows(subject: MemorySubject, options: InWorkspace, condition: string, ...parameters: string[]): FactRow[] {
    const query = `
      SELECT seq, workspace_id, key, value, category, source_run_hash, expires_at, written_at FROM memory_facts
      WHERE subject_type = ? AND subject_id = ? AND workspace_id = ifnull(?, workspace_id) AND ${condition}
      ORDER BY written_at DESC, seq DESC`;
    return this.db
      .prepare<FactRow>(query)
      .all(subject.type, subject.id, this.workspaceOf(options) ?? null, ...parameters);
  }

  private insert(subject: MemorySubject, fact: Omit<FactRow, "seq" | "written_at">, state: string): void {
    const row = { ...fact, subject_type: subject.type, subject_id: subject.id, state, written_at: this.clock.now() };
    const columns = Object.keys(row);
    const insert = `INSERT INTO memory_facts (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")}) RETURNING seq`;
    for (const { seq } of this.db.prepare<{ seq: number }>(insert).all(...Object.values(row))) this.table.ftsSync(seq);
  }

  private setState(rows: readonly FactRow[], state: "superseded" | "forgotten"): void {
    for (const { seq } of rows) {
      this.db.prepare("UPDATE memory_facts SET state = ? WHERE seq = ?").run(state, seq);
      this.table.ftsSync(seq);
    }
  }
}
