/*
 * Answers a person's requests about their own chats and turns stored records into views. Ids come
 * from the request, so `chats.own` runs before anything is read or changed by a session id, while
 * `list` goes by the actor's person id. The first page of chats or messages waits for progress
 * reports to be posted, so that they already show in it. `lastPage` does the paging for chats,
 * messages and topics alike, from the newest backwards.
 */
import { ApiError, placeOf, type AssistantPort, type Page, type PageQuery } from "@plenvaro/api";
import type { Span } from "./chat-store.ts";
import type { Chats } from "./chats.ts";
import type { PostProgressReports } from "./progress-reports.ts";
import { messageView, sessionView, topicView } from "./records.ts";

const DEFAULT_PAGE_SIZE = 50;

export type FreeChatPort = Pick<
  AssistantPort,
  "create" | "thread" | "list" | "session" | "rename" | "remove" | "messages" | "image" | "topics"
>;

/** Opening, reading and clearing away one's chats. Reports on handed-over work arrive when the person looks. */
export function createFreeChatPort(chats: Chats, postProgressReports: PostProgressReports): FreeChatPort {
  const { store } = chats;
  return {
    create: (actor, { title }) => sessionView(chats.create(actor, title)),
    thread: (actor) => sessionView(chats.ensureThread(actor)),
    session: (actor, id) => sessionView(chats.own(actor, id)),
    // The stored session is spread first, so only the title changes and `updated_at` keeps its
    // value.
    rename: (actor, id, title) => sessionView(store.putSession({ ...chats.own(actor, id), title })),

    remove(actor, id) {
      // A chat removed in the middle of a turn would make the turn's later `post` throw.
      chats.assertIdle(chats.own(actor, id).id);
      store.removeSession(id);
      return { deleted: true };
    },

    async list(actor, query) {
      // A cursor means that the person is paging back to older entries, where new reports would
      // not appear.
      if (query.cursor === undefined) await postProgressReports(actor);
      const read = (span: Span) => store.sessions(actor.person_id, span);
      const { items, next_cursor } = lastPage(query, read, ({ seq }) => seq);
      // `lastPage` gives the oldest first, but the list of chats shows the newest first. The
      // cursor was taken before the reversal and still points at the oldest.
      return { items: items.toReversed().map(sessionView), next_cursor };
    },

    async messages(actor, id, query) {
      chats.own(actor, id);
      if (query.cursor === undefined) await postProgressReports(actor, id);
      const read = (span: Span) => store.messages(id, span);
      const { items, next_cursor } = lastPage(query, read, ({ seq }) => seq);
      return { items: items.map(messageView), next_cursor };
    },

    topics(actor, id, query) {
      chats.own(actor, id);
      const read = (span: Span) => store.segments(id, span);
      const { items, next_cursor } = lastPage(query, read, ({ n }) => n);
      return { items: items.map(topicView), next_cursor };
    },

    image(actor, id, message_id, index) {
      chats.own(actor, id);
      // The message id comes from the request too, so the message must belong to the chat that was
      // checked. An unknown message, one of another chat and an index past the end all end in the
      // same not_found.
      const image = store.message(message_id)?.session_id === id && store.imagesOf(message_id)[index];
      if (!image) throw new ApiError("not_found", "没有这张图");
      return image;
    },
  };
}

function lastPage<Item>(
  { cursor, limit = DEFAULT_PAGE_SIZE }: PageQuery,
  read: (span: Span) => Item[],
  seqOf: (item: Item) => number,
): Page<Item> {
  // Asks for one item too many to learn whether older ones exist. With a limit of 50 and 51 found,
  // the slice drops the oldest, and the cursor is the place of the oldest one kept; with 50 found
  // there is no cursor. This relies on `read` returning the latest items in ascending order.
  const found = read({ limit: limit + 1, before: placeOf<[number]>(cursor, 1)?.[0] });
  const items = found.slice(-limit);
  const [oldest] = items;
  return { items, next_cursor: oldest && found.length > limit ? String(seqOf(oldest)) : undefined };
}
