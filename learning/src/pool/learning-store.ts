/*
 * Stores lessons, rejected rules and card outcomes in three SQLite tables. A lesson is flattened
 * into a row on its way in, with its text and evidence sealed, and is rebuilt and unsealed on its
 * way out. Rejections and outcomes are separate from lessons and are stored unsealed, keyed by
 * workspace and by rule or subject. Writes replace the row with the same key, so callers pass
 * complete records.
 */
import { placesFor, type Store } from "@plenvaro/core";
import type { Lesson, LessonEvidence, LessonSignal, LessonStatus } from "../lesson.ts";

export interface LessonFilter {
  workspace_id: string;
  assignment_ids?: readonly string[];
  status?: LessonStatus | readonly LessonStatus[];
  skill?: string;
  signal?: LessonSignal;
  updated_since?: string;
  /** With `limit`: the id at which the page before ended. */
  after?: string;
  limit?: number;
}

/** A rule that a person turned down, and is not asked about again. */
export interface RejectedEntry {
  workspace_id: string;
  semantic_key: string;
  rejected_by: string;
  rejected_at: string;
}

/**
 * The shape of a row: `applies_to` is split into two columns, lists become strings, and an
 * optional field that is missing becomes null.
 */
type LessonRow = Omit<Lesson, "applies_to" | "proposed_at" | "evidence" | "runs" | "assignments"> &
  Record<"skill" | "evidence" | "runs" | "assignments", string> &
  Record<"section_id" | "proposed_at", string | null>;

const TABLE = "learning_lessons";

/** A lesson whose text or evidence can't be unsealed is left out of every answer. */
export class SqliteLearningStore {
  private readonly db: Store;

  constructor(db: Store) {
    this.db = db;
  }

  /**
   * Groups several calls on this store into one database transaction and hands back what `write`
   * returned.
   */
  transaction<Result>(write: () => Result): Result {
    return this.db.transaction(write);
  }

  put(lesson: Lesson): void {
    // The column names are taken from the row's own keys and go straight into the SQL. A new field
    // on a lesson therefore needs a column of the same name, or the insert fails.
    const row = Object.entries(this.toRow(lesson));
    const [names, marks] = [row.map(([name]) => name), row.map(() => "?")];
    this.db
      .prepare(`INSERT OR REPLACE INTO ${TABLE} (${names.join(", ")}) VALUES (${marks.join(", ")})`)
      .run(...row.map(([, value]) => value));
  }

  get(id: string): Lesson | undefined {
    const row = this.db.prepare<LessonRow>(`SELECT * FROM ${TABLE} WHERE id = ?`).get(id);
    return row && this.toLesson(row);
  }

  /** By id, which is oldest first. */
  list(filter: LessonFilter): Lesson[] {
    const { workspace_id, assignment_ids, status, skill, signal, updated_since, after, limit } = filter;
    const statuses = status && [status].flat();
    // Each key is a piece of SQL and each value is what it binds. Only undefined drops a
    // condition. An empty list of assignments keeps its condition, which matters for erasing:
    // without it the filter would widen to the whole workspace.
    const conditions = Object.entries({
      "workspace_id = ?": workspace_id,
      [`assignment_id IN (${placesFor(assignment_ids ?? [])})`]: assignment_ids,
      [`status IN (${placesFor(statuses ?? [])})`]: statuses,
      "skill = ?": skill,
      "signal = ?": signal,
      "updated_at >= ?": updated_since,
      "id > ?": after,
    }).flatMap(([sql, value]) => (value === undefined ? [] : { sql, value }));
    const where = conditions.map(({ sql }) => sql).join(" AND ");
    const query = `SELECT * FROM ${TABLE} WHERE ${where} ORDER BY id`;
    // Lists are flattened in the order of the conditions, so that values line up with the question
    // marks. With two assignments and one skill, the workspace comes first, then both assignments,
    // then the skill.
    const values = conditions.flatMap(({ value }) => value);
    const rows =
      limit === undefined
        ? this.db.prepare<LessonRow>(query).all(...values)
        : this.db.prepare<LessonRow>(`${query} LIMIT ?`).all(...values, limit);
    // Rows that can't be unsealed drop out after `LIMIT` has been applied, so a page may hold
    // fewer lessons than `limit` while more rows follow.
    return rows.flatMap((row) => this.toLesson(row) ?? []);
  }

  /**
   * Counts rows without unsealing them, so a lesson that `list` leaves out is still counted here.
   */
  countByStatus(workspace_id: string): { status: LessonStatus; count: number }[] {
    return this.db
      .prepare<{ status: LessonStatus; count: number }>(
        `SELECT status, count(*) AS count FROM ${TABLE} WHERE workspace_id = ? GROUP BY status`,
      )
      .all(workspace_id);
  }

  delete(id: string): void {
    this.db.prepare(`DELETE FROM ${TABLE} WHERE id = ?`).run(id);
  }

  /**
   * The values go in by position and must follow the column order of the table. Rejecting the same
   * key again overwrites who did it and when.
   */
  reject({ workspace_id, semantic_key, rejected_by, rejected_at }: RejectedEntry): void {
    this.db
      .prepare("INSERT OR REPLACE INTO learning_rejected VALUES (?, ?, ?, ?)")
      .run(workspace_id, semantic_key, rejected_by, rejected_at);
  }

  liftRejection(workspace_id: string, semantic_key: string): void {
    this.db
      .prepare("DELETE FROM learning_rejected WHERE workspace_id = ? AND semantic_key = ?")
      .run(workspace_id, semantic_key);
  }

  rejected(workspace_id: string): RejectedEntry[] {
    return this.db
      .prepare<RejectedEntry>("SELECT * FROM learning_rejected WHERE workspace_id = ? ORDER BY semantic_key")
      .all(workspace_id);
  }

  /** What was last done about a card, so that hearing of it again does nothing twice. */
  outcomeOf(workspace_id: string, subject: string): string | undefined {
    return this.db
      .prepare<{ outcome: string }>("SELECT outcome FROM learning_outcomes WHERE workspace_id = ? AND subject = ?")
      .get(workspace_id, subject)?.outcome;
  }

  subjectsWithOutcome(workspace_id: string, outcome: string): string[] {
    return this.db
      .prepare<{ subject: string }>("SELECT subject FROM learning_outcomes WHERE workspace_id = ? AND outcome = ?")
      .all(workspace_id, outcome)
      .map(({ subject }) => subject);
  }

  /**
   * One outcome is kept for each subject in a workspace, and a later one replaces it.
   */
  noteOutcome(workspace_id: string, subject: string, outcome: string): void {
    this.db.prepare("INSERT OR REPLACE INTO learning_outcomes VALUES (?, ?, ?)").run(workspace_id, subject, outcome);
  }

  /**
   * What isn't named here passes into the row unchanged. Table, id and column are given to the
   * sealer with each value, and `toLesson` must give the same three to open it.
   */
  private toRow({ applies_to, proposed_at, ...lesson }: Lesson): LessonRow {
    const { sealer } = this.db;
    return {
      ...lesson,
      skill: applies_to.skill,
      section_id: applies_to.section_id ?? null,
      text: sealer.encText(TABLE, lesson.id, "text", lesson.text),
      evidence: sealer.enc(TABLE, lesson.id, "evidence", lesson.evidence),
      proposed_at: proposed_at ?? null,
      runs: JSON.stringify(lesson.runs),
      assignments: JSON.stringify(lesson.assignments),
    };
  }

  /**
   * Null columns are left out instead of being copied, so that an optional field is absent, as it
   * was before it was stored.
   */
  private toLesson({ skill, section_id, proposed_at, ...row }: LessonRow): Lesson | undefined {
    const text = this.db.sealer.decText(TABLE, row.id, "text", row.text);
    const evidence = this.db.sealer.dec(TABLE, row.id, "evidence", row.evidence) as LessonEvidence[] | undefined;
    if (text === undefined || evidence === undefined) return undefined;
    return {
      ...row,
      applies_to: { skill, ...(section_id !== null && { section_id }) },
      text,
      evidence,
      ...(proposed_at !== null && { proposed_at }),
      runs: JSON.parse(row.runs) as string[],
      assignments: JSON.parse(row.assignments) as string[],
    };
  }
}
