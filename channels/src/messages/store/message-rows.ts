import type { SqlParameter, Store, SyncStatement } from "@plenvaro/core";
import { claimOf } from "../claims.ts";
import { messageTime, type MessageRecord } from "../message.ts";

export interface MessageRow {
  id: string;
  json: string;
}

const PUT = `
  INSERT INTO messages (id, workspace_id, source, account, message_id, folder, folder_kind, thread_id, date_ms, read,
    starred, route, claim, triage_retry, media_v, received_ms, json)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET folder = excluded.folder, folder_kind = excluded.folder_kind,
    thread_id = excluded.thread_id, date_ms = excluded.date_ms, read = excluded.read, starred = excluded.starred,
    route = excluded.route, claim = excluded.claim, triage_retry = excluded.triage_retry, media_v = excluded.media_v,
    json = excluded.json`;

/** Between records and the rows of the table `messages`. A row that the key doesn't open counts as absent. */
export class MessageRows {
  private readonly file: Store;
  private readonly statements = new Map<string, SyncStatement<unknown>>();

  constructor(file: Store) {
    this.file = file;
  }

  put(record: MessageRecord): void {
    const { id, flags, triage, triage_failure } = record;
    this.statement(PUT).run(
      id,
      record.workspace_id,
      record.source ?? "email",
      record.account,
      record.message_id ?? null,
      record.folder,
      record.folder_kind,
      record.thread_id,
      messageTime(record),
      Number(flags.read),
      Number(flags.starred),
      record.route,
      claimOf(record) ?? null,
      Number(!triage && triage_failure !== undefined && !triage_failure.gave_up),
      record.media_v ?? 1,
      Date.parse(record.received_at) || 0,
      this.file.sealer.enc("messages", id, "json", record),
    );
  }

  /** Oldest first. The condition must be the store's own text. */
  where(condition: string, ...parameters: SqlParameter[]): MessageRecord[] {
    return this.rowsWhere(condition, ...parameters).flatMap((row) => this.open(row) ?? []);
  }

  rowsWhere(condition: string, ...parameters: SqlParameter[]): MessageRow[] {
    const text = `SELECT id, json FROM messages WHERE ${condition} ORDER BY date_ms, rowid`;
    return this.statement<MessageRow>(text).all(...parameters);
  }

  open({ id, json }: MessageRow): MessageRecord | undefined {
    return this.file.sealer.dec("messages", id, "json", json) as MessageRecord | undefined;
  }

  /** With their digest lines, all or none. */
  remove(records: readonly MessageRecord[]): void {
    this.file.transaction(() => {
      for (const { id } of records) {
        this.statement("DELETE FROM messages WHERE id = ?").run(id);
        this.statement("DELETE FROM message_digest WHERE message_id = ?").run(id);
      }
    });
  }

  statement<Row>(text: string): SyncStatement<Row> {
    const statement = this.statements.get(text) ?? this.file.prepare<unknown>(text);
    this.statements.set(text, statement);
    return statement as SyncStatement<Row>;
  }
}
