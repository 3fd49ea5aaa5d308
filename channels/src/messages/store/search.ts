import type { SqlParameter } from "@plenvaro/core";
import type { MessageRecord } from "../message.ts";
import { EQUALITY_FIELDS, matchesQuery, type MessageQuery } from "../query.ts";
import { threadOf, type MessageThread } from "../thread.ts";
import type { MessageRow, MessageRows } from "./message-rows.ts";

const PAGE = 100;

interface Place {
  at: number;
  key: string | number;
}

/** The messages that match, newest first. Rows are opened only as they are asked for. */
export function* matchingMessages(rows: MessageRows, query: MessageQuery): Generator<MessageRecord> {
  const { condition, parameters } = coarseFilter(query);
  // Left to itself, SQLite takes the index of the folders and sorts the whole mailbox again for every page.
  const page = rows.statement<MessageRow & Place>(`
    SELECT id, json, date_ms AS at, rowid AS key FROM messages INDEXED BY messages_by_date
    WHERE ${condition} AND (date_ms, rowid) < (?, ?) ORDER BY date_ms DESC, rowid DESC LIMIT ${PAGE}`);
  for (const row of paged(({ at, key }) => page.all(...parameters, at, key))) {
    const record = rows.open(row);
    if (record && matchesQuery(record, query)) yield record;
  }
}

/** The conversations in which a message matches, the latest first, each made of all its messages. */
export function* matchingThreads(rows: MessageRows, query: MessageQuery): Generator<MessageThread> {
  const { condition, parameters } = coarseFilter(query);
  const claims = query.claim ? [query.claim] : [];
  const page = rows.statement<Place>(`
    SELECT last_ms AS at, thread_id AS key FROM message_threads AS thread
    WHERE ${query.claim ? "claim = ?" : "TRUE"} AND (last_ms, thread_id) < (?, ?) AND EXISTS (
      SELECT 1 FROM messages INDEXED BY messages_by_thread WHERE thread_id = thread.thread_id AND ${condition})
    ORDER BY last_ms DESC, thread_id DESC LIMIT ${PAGE}`);
  for (const { key: thread_id } of paged(({ at, key }) => page.all(...claims, at, key, ...parameters))) {
    const records = rows.where("thread_id = ?", thread_id);
    const thread = records.some((record) => matchesQuery(record, query)) && threadOf(records);
    // The row's claim also counts messages that can't be opened.
    if (thread && (!query.claim || thread.claim === query.claim)) yield thread;
  }
}

/** What the plain columns can tell of a query. */
function coarseFilter(query: MessageQuery): { condition: string; parameters: SqlParameter[] } {
  const fields = EQUALITY_FIELDS.filter((field) => query[field] !== undefined);
  const conditions = fields.map((field) => `${field} = ?`);
  if (query.unread) conditions.push("read = 0");
  if (query.starred) conditions.push("starred = 1");
  if (query.pending_route) conditions.push("route = 'inbox'");
  return { condition: conditions.join(" AND ") || "TRUE", parameters: fields.map((field) => query[field] ?? null) };
}

function* paged<Row extends Place>(pageBefore: (place: Place) => Row[]): Generator<Row> {
  let place: Place | undefined = { at: Number.MAX_SAFE_INTEGER, key: 0 };
  while (place) {
    const page = pageBefore(place);
    yield* page;
    place = page[PAGE - 1];
  }
}
