import { randomUUID } from "node:crypto";
import { openStore, type AtRestState, Store, type StoredRecords, type StoreOptions } from "@plenvaro/core";
import { BUILTIN_LABELS, type MessageLabel } from "../labels.ts";
import type { MessageRecord } from "../message.ts";
import type { MessageQuery } from "../query.ts";
import type { MessageRule } from "../rules/rule.ts";
import type { DeletedSenderRule, SenderRule } from "../rules/senders.ts";
import type { MessageThread } from "../thread.ts";
import { MessageRows } from "./message-rows.ts";
import { MESSAGE_MIGRATIONS, MESSAGES_FILE } from "./migrations.ts";
import type { DigestLine, FolderSummary, HeldSend, MessageDraft, TriageCorrection } from "./records.ts";
import { matchingMessages, matchingThreads } from "./search.ts";

const DEFAULT_LIMIT = 100;

type Table<Item extends { id: string }> = StoredRecords<Item, Record<string, string | number>>;

export type MessageStore = SqliteMessageStore;

/** A brand's messages, and what its inbox keeps beside them. Every call is done when it returns. */
export class SqliteMessageStore {
  private readonly file: Store;
  private readonly rows: MessageRows;
  private readonly labelRows: Table<MessageLabel>;
  private readonly draftRows: Table<MessageDraft>;
  private readonly heldRows: Table<HeldSend>;
  private readonly ruleRows: Table<MessageRule>;
  private readonly senderRuleRows: Table<SenderRule>;
  private readonly deletedRuleRows: Table<DeletedSenderRule & { id: string }>;
  private readonly trustedRows: Table<{ id: string; address: string }>;
  private readonly correctionRows: Table<TriageCorrection>;

  constructor(source: Store | StoreOptions = {}) {
    const file = source instanceof Store ? source : openStore(MESSAGES_FILE, MESSAGE_MIGRATIONS, source);
    file.exec("PRAGMA secure_delete = ON");
    this.file = file;
    this.rows = new MessageRows(file);
    this.labelRows = file.records("message_labels", ({ builtin }: MessageLabel) => ({ builtin: Number(builtin) }));
    this.draftRows = file.records("message_drafts", ({ workspace_id, updated_at }: MessageDraft) => ({
      workspace_id,
      updated_at_ms: Date.parse(updated_at),
    }));
    this.heldRows = file.records("message_held_sends", ({ workspace_id, release_at }: HeldSend) => ({
      workspace_id,
      release_at_ms: Date.parse(release_at),
    }));
    this.ruleRows = file.records("message_rules", () => ({}));
    this.senderRuleRows = file.records("message_sender_rules", () => ({}));
    this.deletedRuleRows = file.records("message_deleted_sender_rules", () => ({}));
    this.trustedRows = file.records("message_trusted_senders", () => ({}));
    this.correctionRows = file.records("message_corrections", () => ({}));
    const unseeded = BUILTIN_LABELS.filter(({ id }) => !this.labelRows.get(id));
    if (unseeded.length > 0) file.transaction(() => unseeded.forEach((label) => this.labelRows.put(label)));
  }

  /** What opening the file found about its key. */
  get atRest(): AtRestState {
    return this.file.atRest;
  }

  put(record: MessageRecord): void {
    this.rows.put(record);
  }

  get(id: string): MessageRecord | undefined {
    return this.rows.where("id = ?", id)[0];
  }

  /** Replaces the given top-level fields. One that is given as `undefined` is removed. */
  update(id: string, patch: Partial<MessageRecord>): MessageRecord | undefined {
    const stored = this.get(id);
    if (!stored) return undefined;
    const record = { ...stored, ...patch, id };
    this.put(record);
    return record;
  }

  /** Newest first. */
  list(query: MessageQuery = {}): MessageRecord[] {
    return firstOf(matchingMessages(this.rows, query), query);
  }

  /** Oldest first. */
  thread(thread_id: string): MessageRecord[] {
    return this.rows.where("thread_id = ?", thread_id);
  }

  threads(query: MessageQuery = {}): MessageThread[] {
    return firstOf(matchingThreads(this.rows, query), query);
  }

  /** The copies of a mail, one for each mailbox that has it. */
  withMessageId(message_id: string): MessageRecord[] {
    return this.rows.where("message_id = ?", message_id);
  }

  /** The messages without a verdict whose triage failed and wasn't given up. */
  awaitingTriageRetry(): MessageRecord[] {
    return this.rows.where("rowid IN (SELECT rowid FROM messages WHERE triage_retry = 1)");
  }

  /** The messages that came in since then and were parsed by a media handling before this version. */
  parsedBefore(media_v: number, since_ms: number): MessageRecord[] {
    const indexed = "SELECT rowid FROM messages WHERE media_v < ? AND received_ms >= ?";
    return this.rows.where(`rowid IN (${indexed})`, media_v, since_ms);
  }

  /** The time of the oldest message in a folder, in milliseconds. */
  oldestDate(account: string, folder: string): number | undefined {
    const text = "SELECT min(date_ms) AS at FROM messages WHERE account = ? AND folder = ?";
    return this.rows.statement<{ at: number | null }>(text).get(account, folder)?.at ?? undefined;
  }

  accounts(): string[] {
    const text = "SELECT DISTINCT account FROM messages ORDER BY account";
    return this.rows
      .statement<{ account: string }>(text)
      .all()
      .map(({ account }) => account);
  }

  /** Counted by the plain columns, and so with the rows that can't be opened. */
  folders(account?: string): FolderSummary[] {
    const counts = this.rows.statement<FolderSummary>(`
      SELECT folder AS path, folder_kind AS kind, account, sum(read = 0) AS unread, count(*) AS total FROM messages
      WHERE account = coalesce(?, account) GROUP BY account, folder, folder_kind ORDER BY folder, account`);
    return counts.all(account ?? null).map((row) => ({ ...row }));
  }

  /** Takes the messages out of the store, and gives them. */
  detach(predicate: (record: MessageRecord) => boolean): MessageRecord[] {
    const records = matchingMessages(this.rows, {}).filter(predicate).toArray();
    this.rows.remove(records);
    return records;
  }

  /** Deletes the conversations that have been quiet since `before_ms`, unless they are to be kept. Gives their messages. */
  pruneThreads({
    before_ms,
    keep,
  }: {
    before_ms: number;
    keep: (records: MessageRecord[]) => boolean;
  }): MessageRecord[] {
    const stale = this.rows.statement<{ thread_id: string }>("SELECT thread_id FROM message_threads WHERE last_ms < ?");
    const doomed = stale.all(before_ms).flatMap(({ thread_id }) => {
      const rows = this.rows.rowsWhere("thread_id = ?", thread_id);
      const records = rows.flatMap((row) => this.rows.open(row) ?? []);
      // What can't be read may be what keeps the conversation.
      return records.length < rows.length || keep(records) ? [] : records;
    });
    this.file.sealer.dropOrphans(before_ms);
    this.rows.remove(doomed);
    return doomed;
  }

  /** The built-in ones first. */
  labels(): MessageLabel[] {
    return this.labelRows.list().sort((a, b) => Number(b.builtin) - Number(a.builtin));
  }

  /** Adds or renames a label of the brand's own. A built-in one stays as it is. */
  putLabel({ id, name_zh }: Pick<MessageLabel, "id" | "name_zh">): void {
    if (!this.labelRows.get(id)?.builtin) this.labelRows.put({ id, name_zh, builtin: false });
  }

  /** Also takes it off every message. False for a label that is built in or missing. */
  deleteLabel(id: string): boolean {
    if (this.labelRows.get(id)?.builtin !== false) return false;
    return this.transaction(() => {
      for (const record of matchingMessages(this.rows, { label: id })) {
        this.put({ ...record, labels: record.labels.filter((label) => label !== id) });
      }
      return this.labelRows.remove(id);
    });
  }

  /** In the order of their list, with the deleted ones. */
  messageRules(): MessageRule[] {
    return this.ruleRows.list().sort((a, b) => a.order - b.order);
  }

  /** False, and nothing changes, when a later revision is stored. */
  putMessageRule(rule: MessageRule): boolean {
    if ((this.ruleRows.get(rule.id)?.revision ?? 0) > rule.revision) return false;
    this.ruleRows.put(rule);
    return true;
  }

  /** For good. A deletion that can be undone is a rule with `deleted_at`. */
  deleteMessageRule(id: string): boolean {
    return this.ruleRows.remove(id);
  }

  senderRules(): SenderRule[] {
    return this.senderRuleRows.list();
  }

  putSenderRule(rule: SenderRule): void {
    this.senderRuleRows.put(rule);
  }

  deleteSenderRule(id: string): boolean {
    return this.senderRuleRows.remove(id);
  }

  deletedSenderRules(): DeletedSenderRule[] {
    return this.deletedRuleRows.list().map(({ id: _, ...deleted }) => deleted);
  }

  putDeletedSenderRule(deleted: DeletedSenderRule): void {
    this.deletedRuleRows.put({ ...deleted, id: deleted.rule.id });
  }

  dropDeletedSenderRule(id: string): void {
    this.deletedRuleRows.remove(id);
  }

  /** The addresses whose remote images are always shown. */
  trustedSenders(): string[] {
    return this.trustedRows.list().map(({ address }) => address);
  }

  trustSender(address: string): void {
    // The key of a row isn't sealed, so it says nothing of the address.
    if (!this.trustedSenders().includes(address)) this.trustedRows.put({ id: randomUUID(), address });
  }

  distrustSender(address: string): void {
    for (const row of this.trustedRows.list()) if (row.address === address) this.trustedRows.remove(row.id);
  }

  /** The latest first. */
  drafts(): MessageDraft[] {
    return this.draftRows.list().sort((a, b) => Date.parse(b.updated_at) - Date.parse(a.updated_at));
  }

  getDraft(id: string): MessageDraft | undefined {
    return this.draftRows.get(id);
  }

  putDraft(draft: MessageDraft): void {
    this.draftRows.put(draft);
  }

  deleteDraft(id: string): boolean {
    return this.draftRows.remove(id);
  }

  /** The next to be released first. */
  heldSends(): HeldSend[] {
    return this.heldRows.list().sort((a, b) => Date.parse(a.release_at) - Date.parse(b.release_at));
  }

  getHeldSend(id: string): HeldSend | undefined {
    return this.heldRows.get(id);
  }

  putHeldSend(held: HeldSend): void {
    this.heldRows.put(held);
  }

  deleteHeldSend(id: string): boolean {
    return this.heldRows.remove(id);
  }

  corrections(): TriageCorrection[] {
    return this.correctionRows.list();
  }

  putCorrection(correction: TriageCorrection): void {
    this.correctionRows.put(correction);
  }

  digestLines(day: string): DigestLine[] {
    const text = "SELECT message_id, rule_id, day FROM message_digest WHERE day = ? ORDER BY rowid";
    return this.rows
      .statement<DigestLine>(text)
      .all(day)
      .map((row) => ({ ...row }));
  }

  /** A rule puts a message into one digest, however often it is applied. */
  putDigestLine({ message_id, rule_id, day }: DigestLine): void {
    const text = "INSERT OR IGNORE INTO message_digest (message_id, rule_id, day) VALUES (?, ?, ?)";
    this.rows.statement(text).run(message_id, rule_id, day);
  }

  /** Keeps everything that `fn` writes, or nothing. */
  transaction<T>(fn: () => T): T {
    return this.file.transaction(fn);
  }

  /** What has been written so far outlasts a power cut. */
  flush(): void {
    this.file.flush();
  }

  /** Seals everything that can be read with a new key, and gives the number of rows. */
  rekey(newKey: Uint8Array): number {
    return this.file.rekey(newKey);
  }

  close(): void {
    this.file.close();
  }
}

export class MemoryMessageStore extends SqliteMessageStore {
  constructor({ clock }: Pick<StoreOptions, "clock"> = {}) {
    super({ clock });
  }
}

function firstOf<Item>(items: Generator<Item>, { limit = DEFAULT_LIMIT }: MessageQuery): Item[] {
  return items.take(Math.max(0, limit)).toArray();
}
