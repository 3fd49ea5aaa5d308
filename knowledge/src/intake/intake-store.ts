/*
 * Keeps the brand's knowledge sources and its unanswered questions in two tables, both reached
 * through the private `select`, `insert` and `update`, which confine every statement to the
 * context's workspace. Most changes end by reading the row back, so the caller gets what was
 * stored. A source can be deleted and added again under its old id. A gap starts open and ends
 * answered or dismissed, and either step is refused once it is no longer open. Adding or removing
 * a source and opening or answering a gap is announced after the write.
 */
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { SqlParameter } from "@plenvaro/core";
import { isCount } from "@quorvane-ai/kiv-util-values";
import { MAX_STATEMENT_CHARS } from "../cards/fact-card.ts";
import { KnowledgeError } from "../knowledge-error.ts";
import { newId, present, type StoreContext } from "../store-context.ts";
import { GAP_STATUSES, gapOf, type GapRow, type KnowledgeGap, type NewGap } from "./gap-rows.ts";
import { addWaiter, type GapWaiter } from "./gap-waiters.ts";
import { type KnowledgeSource, type NewSource, sourceOf, type SourceRow } from "./source-rows.ts";

export interface GapFilter {
  status?: string;
  /** The id of the last gap of the page before. */
  after?: string;
  limit?: number;
}

export interface GapAnswer {
  answer: string;
  by: string;
  at?: string;
  approval_item_id?: string;
}

/**
 * Table and column names go into the SQL text itself, since they can't be bound as parameters.
 * They must therefore come from fixed names in the code, while the values are bound.
 */
type Table = "knowledge_sources" | "knowledge_gaps";
type Columns = Record<string, SqlParameter>;

/** Where one brand's knowledge came from, and what it lacks. No row is ever deleted, so both can be looked back on. */
export class SqliteIntakeStore {
  private readonly context: StoreContext;

  constructor(context: StoreContext) {
    this.context = context;
  }

  /** One that is there already is returned as it is. One that was deleted comes back, with the facts of this upload. */
  addSource({ kind, ref, parser, acl_inherit, upload }: NewSource): KnowledgeSource {
    // Deleted rows are searched too, so that a source added again is found here and not inserted a
    // second time.
    const [known] = this.select<SourceRow>("knowledge_sources", "kind = ? AND ref = ?", [kind, ref]);
    // Without a row this compares undefined with null and falls through to the insert. A source
    // that is still there causes no write and no announcement.
    if (known?.deleted_at === null) return sourceOf(known);

    const { filename, uploaded_by, content_sha256, size: size_bytes } = upload ?? {};
    const uploaded_at = upload && (upload.uploaded_at ?? this.context.clock.now());
    const facts = present({ filename, uploaded_by, uploaded_at, content_sha256, size_bytes });
    const id = known?.id ?? newId("src");
    // Clearing `deleted_at` brings the row back under its old id, so references to that id hold
    // again.
    if (known) this.update("knowledge_sources", id, { ...facts, deleted_at: null });
    else this.insert("knowledge_sources", { id, kind, ref, parser, acl_inherit, ...facts });
    return this.announceAdded(this.requireSource(id));
  }

  /** A deleted one too, with its `deleted_at`. */
  getSource(id: string): KnowledgeSource | undefined {
    return this.select<SourceRow>("knowledge_sources", "id = ?", [id]).map(sourceOf)[0];
  }

  /** Those that aren't deleted, oldest first. */
  sources(): KnowledgeSource[] {
    return this.select<SourceRow>("knowledge_sources", "deleted_at IS NULL", []).map(sourceOf);
  }

  /**
   * Zero chunks is a valid result of a sync. An unknown id updates no row, and the read afterwards
   * then throws not_found.
   */
  markSynced(id: string, chunks: number, contentHash?: string): KnowledgeSource {
    if (!isCount(chunks)) throw new KnowledgeError("invalid_input", "chunks 必须是非负整数");
    const last_synced_at = this.context.clock.now();
    this.update("knowledge_sources", id, present({ chunks, last_synced_at, last_content_hash: contentHash }));
    return this.requireSource(id);
  }

  /** Leaves a tombstone; the bytes are the caller's to erase. Nothing for a source that is gone already. */
  deleteSource(id: string): KnowledgeSource | undefined {
    const source = this.getSource(id);
    // Deleting twice stops here, so the first deletion time stays and the removal isn't announced
    // again.
    if (!source || source.deleted_at !== undefined) return undefined;
    const at = this.context.clock.now();
    this.update("knowledge_sources", id, { deleted_at: at });
    const { kind, filename, content_sha256 } = source;
    this.context.announce("knowledge.source.removed", {
      source_id: id,
      kind,
      at,
      ...present({ filename, content_sha256 }),
    });
    return { ...source, deleted_at: at };
  }

  /** The same question about the same subject joins the gap that is still open. */
  openGap({ question: asked, subject, asked_by, domain = "knowledge", run_id }: NewGap): KnowledgeGap {
    // Trimmed before the search, so that blanks around a question don't open a second gap.
    // Otherwise the texts must match exactly.
    const question = asked.trim();
    if (question === "") throw new KnowledgeError("invalid_input", "问题不能为空");
    const { type: subject_type, key: subject_key, id: subject_id = null } = subject;
    // `IS` also matches null with null. With `=`, a subject without an id would match no row, and
    // each asking would open another gap.
    const [open] = this.select<GapRow>(
      "knowledge_gaps",
      "status = 'open' AND question = ? AND subject_type = ? AND subject_key = ? AND subject_id IS ?",
      [question, subject_type, subject_key, subject_id],
    );
    // Joining changes nothing in the row: it keeps its first asker, domain and run, and nothing is
    // announced.
    if (open) return gapOf(open);

    const id = newId("gap");
    this.insert("knowledge_gaps", {
      id,
      question,
      subject_type,
      subject_key,
      subject_id,
      domain,
      status: "open",
      asked_by_kind: asked_by.kind,
      asked_by_id: asked_by.id,
      created_at: this.context.clock.now(),
      run_id: run_id ?? null,
    });
    this.context.announce("knowledge.gap.opened", { gap_id: id, subject_type });
    return this.requireGap(id);
  }

  /**
   * Undefined for an id of another workspace as well, because `select` filters by workspace.
   */
  getGap(id: string): KnowledgeGap | undefined {
    return this.select<GapRow>("knowledge_gaps", "id = ?", [id]).map(gapOf)[0];
  }

  requireGap(id: string): KnowledgeGap {
    const gap = this.getGap(id);
    if (!gap) throw new KnowledgeError("not_found", `缺口不存在：${id}`);
    return gap;
  }

  /** Oldest first. */
  gaps({ status, after = "", limit }: GapFilter = {}): KnowledgeGap[] {
    // An unknown status is refused, as an empty list would look like a queue with nothing in it.
    if (status !== undefined && !GAP_STATUSES.some((known) => known === status)) {
      throw new KnowledgeError("invalid_input", `status 不合法：${status}`);
    }
    // Pages by row position, not by offset: if `after` sits at rowid 7, the page starts with the
    // first match above 7. An id that matches no row makes the subquery null, which becomes 0, so
    // the listing starts from the beginning.
    const later = "rowid > ifnull((SELECT rowid FROM knowledge_gaps WHERE id = ?), 0)";
    const rows =
      status === undefined
        ? this.select<GapRow>("knowledge_gaps", later, [after], limit)
        : this.select<GapRow>("knowledge_gaps", `status = ? AND ${later}`, [status, after], limit);
    return rows.map(gapOf);
  }

  /**
   * The whole list is read, changed and written back. The gap's status isn't checked, so a waiter
   * can also join one that is closed.
   */
  addGapWaiter(id: string, waiter: GapWaiter): KnowledgeGap {
    return this.setWaiting(id, addWaiter(this.requireGap(id).waiting ?? [], waiter));
  }

  /**
   * For a thread that isn't waiting, nothing is written and the gap is returned as it was read.
   */
  removeGapWaiter(id: string, thread_id: string): KnowledgeGap {
    const gap = this.requireGap(id);
    const { waiting = [] } = gap;
    const remaining = waiting.filter((waiter) => waiter.thread_id !== thread_id);
    return remaining.length === waiting.length ? gap : this.setWaiting(id, remaining);
  }

  /** Only records the answer. It becomes knowledge through the card that `approval_item_id` names. */
  answerGap(id: string, given: GapAnswer): { gap: KnowledgeGap; approval_item_id?: string } {
    const { status, subject } = this.requireGap(id);
    if (status !== "open") throw new KnowledgeError("invalid_input", `缺口已经是 ${status}，不能再答一次`);
    // Cleaned and cut before the test for emptiness, so an answer of which nothing is left is
    // refused too.
    const answer = EXTERNAL_FENCE.sanitizeText(given.answer, MAX_STATEMENT_CHARS).trim();
    if (answer === "") throw new KnowledgeError("invalid_input", "答案不能为空");

    const { by: answered_by, at: answered_at = this.context.clock.now() } = given;
    // The same card goes into the row, the announcement and the result, so the three agree on
    // which card carries the answer.
    const card = present({ approval_item_id: given.approval_item_id });
    this.update("knowledge_gaps", id, { status: "answered", answer, answered_by, answered_at, ...card });
    this.context.announce("knowledge.gap.answered", { gap_id: id, subject_key: subject.key, answered_by, ...card });
    return { gap: this.requireGap(id), ...card };
  }

  dismissGap(id: string): KnowledgeGap {
    const gap = this.requireGap(id);
    if (gap.status !== "open") throw new KnowledgeError("invalid_input", `缺口已经是 ${gap.status}，不能再关一次`);
    this.update("knowledge_gaps", id, { status: "dismissed" });
    return { ...gap, status: "dismissed" };
  }

  private requireSource(id: string): KnowledgeSource {
    const source = this.getSource(id);
    if (!source) throw new KnowledgeError("not_found", `导入源不存在：${id}`);
    return source;
  }

  /**
   * Runs for new and revived sources alike, after the row has been read back.
   */
  private announceAdded(source: KnowledgeSource): KnowledgeSource {
    const { id: source_id, kind, parser, filename, uploaded_by, uploaded_at, content_sha256, size } = source;
    const upload = present({ filename, uploaded_by, uploaded_at, content_sha256, size });
    this.context.announce("knowledge.source.added", { source_id, kind, parser, ...upload });
    return source;
  }

  /**
   * An empty list is stored as null, not as "[]".
   */
  private setWaiting(id: string, waiting: readonly GapWaiter[]): KnowledgeGap {
    this.update("knowledge_gaps", id, { waiting_json: waiting.length === 0 ? null : JSON.stringify(waiting) });
    return this.requireGap(id);
  }

  /**
   * `condition` follows an AND, so one that contains OR needs its own parentheses. The parameters
   * are bound in the order workspace, condition, limit. SQLite reads a negative limit as none,
   * hence the default of -1. Rows come in rowid order, on which the paging in `gaps` relies.
   */
  private select<Row>(table: Table, condition: string, parameters: SqlParameter[], limit = -1): Row[] {
    return this.context.db
      .prepare<Row>(`SELECT * FROM ${table} WHERE workspace_id = ? AND ${condition} ORDER BY rowid LIMIT ?`)
      .all(this.context.workspace_id, ...parameters, limit);
  }

  /**
   * One placeholder is for the workspace and one for each column: two columns give "(?, ?, ?)".
   * Keys and values of an object come in the same order, so each value meets its column.
   */
  private insert(table: Table, columns: Columns): void {
    const names = Object.keys(columns);
    this.context.db
      .prepare(`INSERT INTO ${table} (workspace_id, ${names.join(", ")}) VALUES (?${", ?".repeat(names.length)})`)
      .run(this.context.workspace_id, ...Object.values(columns));
  }

  /**
   * Needs at least one column, or the SET clause would be empty. An id that matches no row changes
   * nothing and raises no error, so callers check that the row exists before or after.
   */
  private update(table: Table, id: string, columns: Columns): void {
    const assignments = Object.keys(columns).map((name) => `${name} = ?`);
    this.context.db
      .prepare(`UPDATE ${table} SET ${assignments.join(", ")} WHERE id = ? AND workspace_id = ?`)
      .run(...Object.values(columns), id, this.context.workspace_id);
  }
}
