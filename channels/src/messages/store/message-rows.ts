/*
 * Keeps message records as rows: plain columns for SQL to filter and sort by, and the whole record
 * sealed in `json`. Writing derives the columns from the record, while reading rebuilds the record
 * from the sealed text alone. All statements run on one `Store` and are prepared once for each
 * text.
 */
import type { SqlParameter, Store, SyncStatement } from "@plenvaro/core";
import { claimOf } from "../claims.ts";
import { messageTime, type MessageRecord } from "../message.ts";

export interface MessageRow {
  id: string;
  json: string;
}

const PUT = `
  INSERT INTO messages (id, workspace_id, source, account, message_id, received_ms,
    folder, folder_kind, thread_id, date_ms, read, triage_retry, media_v, starred, route, claim, json)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET folder = excluded.folder, folder_kind = excluded.folder_kind,
    thread_id = excluded.thread_id, date_ms = excluded.date_ms, read = excluded.read, starred = excluded.starred,
    route = excluded.route, claim = excluded.claim, triage_retry = excluded.triage_retry, media_v = excluded.media_v,
    json = excluded.json`;

/** An update rewrites the index of every column that it names, changed or not. Most, such as a verdict, leave these as they are. */
const PUT_IN_PLACE = `
  UPDATE messages SET starred = ?, route = ?, claim = ?, json = ?
  WHERE id = ? AND (folder, folder_kind, thread_id, date_ms, read, triage_retry, media_v) = (?, ?, ?, ?, ?, ?, ?)`;

/** Between records and the rows of the table `messages`. A row that the key doesn't open counts as absent. */
export class MessageRows {
  private readonly file: Store;
  private readonly statements = new Map<string, SyncStatement<unknown>>();

  constructor(file: Store) {
    this.file = file;
  }

  put(record: MessageRecord): void {
    const { id, folder, folder_kind, thread_id, flags, route, triage, triage_failure, media_v = 1 } = record;
    // Turns 0 once there is a verdict or the failure was given up, which takes the message out of
    // the retry query.
    const triage_retry = !triage && triage_failure !== undefined && !triage_failure.gave_up;
    // The order is that of the row value in `PUT_IN_PLACE` and of the columns in `PUT`, so all
    // three must change together.
    const indexed = [
      folder,
      folder_kind,
      thread_id,
      messageTime(record),
      Number(flags.read),
      Number(triage_retry),
      media_v,
    ];
    const unindexed = [
      Number(flags.starred),
      route,
      claimOf(record) ?? null,
      this.file.sealer.enc("messages", id, "json", record),
    ];
    // Matches only if the row exists and its seven indexed values are equal. Marking a message as
    // read turns `read` from 0 to 1, so nothing matches and the upsert below does the work.
    if (this.statement(PUT_IN_PLACE).run(...unindexed, id, ...indexed).changes > 0) return;

    const { workspace_id, source = "email", account, message_id = null, received_at } = record;
    // On a conflict the upsert leaves these columns as first inserted. A date that can't be parsed
    // gives NaN, which becomes 0.
    const fixed = [id, workspace_id, source, account, message_id, Date.parse(received_at) || 0];
    this.statement(PUT).run(...fixed, ...indexed, ...unindexed);
  }

  /** Oldest first. The condition must be the store's own text. */
  where(condition: string, ...parameters: SqlParameter[]): MessageRecord[] {
    return this.rowsWhere(condition, ...parameters).flatMap((row) => this.open(row) ?? []);
  }

  /**
   * Gives the rows still sealed, so that a caller can tell how many of them fail to open, as
   * pruning does.
   */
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

  /**
   * The text is the key of the cache, so values belong in parameters: written into the text, each
   * would add a statement that is kept. `Row` is a cast and isn't checked.
   */
  statement<Row>(text: string): SyncStatement<Row> {
    const statement = this.statements.get(text) ?? this.file.prepare<unknown>(text);
    this.statements.set(text, statement);
    return statement as SyncStatement<Row>;
  }
}
