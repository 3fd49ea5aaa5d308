/*
 * Keeps the sessions, segments, messages, images and dispatches of one brand as records in a
 * single store. New sessions are numbered per person and new messages per session, and those
 * numbers give both the order and the pages. The contents of pictures lie apart from their
 * messages, so reading a history doesn't load them.
 */
import type { ChatImage } from "@plenvaro/api";
import type { SqlParameter, Store, SyncStatement } from "@plenvaro/core";
import type { Dispatch, Message, Segment, Session } from "./records.ts";

/** The last `limit` records that stand before `before`. */
export interface Span {
  limit: number;
  /**
   * Exclusive. To get the page before this one, pass the `seq` of its first record.
   */
  before?: number;
}

/**
 * Stands above any `seq` in use, so a span without `before` ends at the latest record.
 */
const END = Number.MAX_SAFE_INTEGER;

export type ChatStore = ReturnType<typeof openChatStore>;

/** One brand's chats. Lists are in the order of `seq`. */
export function openChatStore(store: Store) {
  // The returned fields are the columns that the conditions below can name. A new condition needs
  // its field here first.
  const sessions = store.records("sessions", ({ person_id, thread, seq }: Session) => ({
    person_id,
    is_thread: thread ? 1 : 0,
    seq,
  }));
  // `n` goes into a column named `seq`, so that `last` can page segments like the other tables.
  const segments = store.records("segments", ({ session_id, n }: Segment) => ({ session_id, seq: n }));
  const messages = store.records("messages", (message: Message) => ({
    session_id: message.session_id,
    segment_id: message.segment_id,
    seq: message.seq,
    role: message.role,
    inbound_id: message.inbound?.message_id,
    meeting_id: message.fanout?.source.meeting_id,
    batch_id: (message.fanout_summary ?? message.fanout)?.batch_id,
  }));
  const images = store.records("images", (row: { id: string; session_id: string; images: ChatImage[] }) => ({
    session_id: row.session_id,
  }));
  const dispatches = store.records("dispatches", ({ session_id, person_id, at }: Dispatch) => ({
    session_id,
    person_id,
    at,
  }));

  // The inner query takes the newest first, and the outer one promises no order, so callers sort
  // afterwards. With records 1 to 5, `before` 5 and `limit` 2, it picks 4 and 3, which are then
  // sorted to 3 and 4. Values are bound in this order: those of the condition, `before`, `limit`.
  // The table and the condition become part of the SQL, so they have to be fixed text.
  const last = (table: string, condition: string): string =>
    `id IN (SELECT id FROM ${table} WHERE ${condition} AND seq < ? ORDER BY seq DESC LIMIT ?)`;
  const messagesWhere = (condition: string, ...values: SqlParameter[]): Message[] =>
    messages.select(condition, ...values).sort(bySeq);
  const nextSeq = (table: string, owner: string): ((id: string) => number) => {
    const highest: SyncStatement<{ seq: number | null }> = store.prepare(
      `SELECT max(seq) AS seq FROM ${table} WHERE ${owner} = ?`,
    );
    // The maximum over no rows is null, so numbering starts at 1. After the last record is
    // removed, its number is given out again.
    return (id) => (highest.get(id)?.seq ?? 0) + 1;
  };
  const nextSessionSeq = nextSeq("sessions", "person_id");
  const nextMessageSeq = nextSeq("messages", "session_id");

  return {
    transaction: <Result>(work: () => Result): Result => store.transaction(work),

    session: (id: string) => sessions.get(id),
    threadOf: (person_id: string): Session | undefined => sessions.list({ person_id, is_thread: 1 })[0],
    sessions: (person_id: string, { limit, before = END }: Span) =>
      sessions.select(last("sessions", "person_id = ?"), person_id, before, limit).sort(bySeq),
    /** It becomes the person's latest. */
    putSession(fields: Omit<Session, "seq">): Session {
      // Putting a known session again moves it to the end: with sessions 1 to 3, the first one
      // becomes 4.
      const session = { ...fields, seq: nextSessionSeq(fields.person_id) };
      sessions.put(session);
      return session;
    },
    removeSession(id: string): void {
      // One transaction, so a failure can't leave a session with half of its records. A new table
      // with a `session_id` has to join this list, or its rows would outlive the session.
      store.transaction(() => {
        for (const table of ["messages", "images", "segments", "dispatches"]) {
          store.prepare(`DELETE FROM ${table} WHERE session_id = ?`).run(id);
        }
        sessions.remove(id);
      });
    },

    segment: (id: string) => segments.get(id),
    segments: (session_id: string, { limit, before = END }: Span) =>
      segments.select(last("segments", "session_id = ?"), session_id, before, limit).sort((a, b) => a.n - b.n),
    putSegment: (segment: Segment) => segments.put(segment),

    message: (id: string) => messages.get(id),
    messages: (session_id: string, { limit, before = END }: Span) =>
      messagesWhere(last("messages", "session_id = ?"), session_id, before, limit),
    /** The message, and those that follow it. */
    messagesFrom: ({ session_id, seq }: Message, limit: number) =>
      messagesWhere(
        "id IN (SELECT id FROM messages WHERE session_id = ? AND seq >= ? ORDER BY seq LIMIT ?)",
        session_id,
        seq,
        limit,
      ),
    // Numbers start at 1, so the default of 0 takes in the whole segment.
    messagesOfSegment: (segment_id: string, fromSeq = 0) =>
      messagesWhere("segment_id = ? AND seq >= ?", segment_id, fromSeq),
    // The role is part of the inner condition, so the limit of 1 counts the person's messages and
    // not whatever came last.
    lastUserMessage: (session_id: string): Message | undefined =>
      messagesWhere(last("messages", "session_id = ? AND role = 'user'"), session_id, END, 1)[0],
    /** For each inbound message, the last one with a note about it. */
    lastInboundNotes: (session_id: string) =>
      messagesWhere(
        `session_id = ? AND seq IN (
          SELECT max(seq) FROM messages WHERE session_id = ? AND inbound_id IS NOT NULL GROUP BY inbound_id)`,
        session_id,
        session_id,
      ),
    meetingPlan: (session_id: string, meeting_id: string): Message | undefined =>
      messagesWhere("session_id = ? AND meeting_id = ?", session_id, meeting_id)[0],
    // A plan and its summary share the `batch_id` column, so the query may find both, and the
    // field on the record tells them apart.
    fanoutSummary: (session_id: string, batch_id: string): Message | undefined =>
      messagesWhere("session_id = ? AND batch_id = ?", session_id, batch_id).find((found) => found.fanout_summary),
    fanoutPlan: (session_id: string, batch_id: string): Message | undefined =>
      messagesWhere("session_id = ? AND batch_id = ?", session_id, batch_id).find((found) => found.fanout),
    addMessage(fields: Omit<Message, "seq" | "images"> & { images?: ChatImage[] }): Message {
      const { id, session_id, images: pictures } = fields;
      // The message keeps just the type of each picture. The pictures themselves are stored under
      // the message's id, where `imagesOf` finds them.
      const message = { ...fields, seq: nextMessageSeq(session_id), images: pictures?.map(({ mime }) => ({ mime })) };
      messages.put(message);
      if (pictures) images.put({ id, session_id, images: pictures });
      return message;
    },
    // Writes the message as given, with the `seq` it already has, so an update keeps its place in
    // the chat.
    putMessage: (message: Message) => messages.put(message),
    removeMessage: (id: string) => messages.remove(id),
    imagesOf: (message_id: string): ChatImage[] => images.get(message_id)?.images ?? [],

    dispatch: (id: string) => dispatches.get(id),
    // `since` is included, and is compared as text, so it has to be written in the same format as
    // `at`.
    dispatches: (person_id: string, since: string) => dispatches.select("person_id = ? AND at >= ?", person_id, since),
    putDispatch: (dispatch: Dispatch) => dispatches.put(dispatch),
  };
}

function bySeq(a: { seq: number }, b: { seq: number }): number {
  return a.seq - b.seq;
}
