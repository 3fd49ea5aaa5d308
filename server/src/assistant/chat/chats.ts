/*
 * Decides whose a chat is, opens chats and writes messages into them. `post` does the writing in
 * one transaction: it files the message under the open topic, records the work it handed over and
 * refreshes the session. `say` is `post` with the assistant's role filled in. `inflight` is shared
 * state that this class only reads; whoever runs a hand-off or confirms a plan adds the id and
 * takes it out again. `post` takes a bare session id and checks no owner, so callers settle that
 * first.
 */
import { ApiError } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import { ruleSummary } from "../topics/summaries.ts";
import type { Topics } from "../topics/topics.ts";
import type { ChatStore } from "./chat-store.ts";
import { newId, type Message, type NewMessage, type Session } from "./records.ts";

/**
 * Also the mark of a chat that has no name yet: `titleAfter` replaces a title only while it equals
 * this text. If the text changed, stored untitled chats would no longer get a name from their
 * first message.
 */
const FREE_CHAT_UNTITLED = "新对话";
const THREAD_TITLE = "助理";

/** Whose a chat is, whether it is busy, and the one way in which a message gets into it. */
export class Chats {
  readonly store: ChatStore;
  /** The chats in which a turn or a hand-off is under way. */
  readonly inflight = new Set<string>();
  private readonly topics: Topics;
  private readonly clock: Clock;

  constructor(store: ChatStore, topics: Topics, clock: Clock) {
    this.store = store;
    this.topics = topics;
    this.clock = clock;
  }

  own({ person_id }: Actor, session_id: string): Session {
    const session = this.store.session(session_id);
    // One comparison covers two cases: a missing session gives undefined, which differs from the
    // person's id, so a deleted chat and somebody else's get the same answer.
    if (session?.person_id !== person_id) throw noSuchChat();
    return session;
  }

  assertIdle(session_id: string): void {
    // This only looks. The caller has to add the id to `inflight` with no await in between, or two
    // requests could both pass.
    if (this.inflight.has(session_id)) throw new ApiError("conflict", "这条对话还在答上一句，先停下它或者等它答完");
  }

  create(actor: Actor, title = ""): Session {
    return this.store.putSession(this.blank(actor, title.trim() || FREE_CHAT_UNTITLED));
  }

  ensureThread(actor: Actor): Session {
    const thread = this.store.threadOf(actor.person_id);
    // The thread's title differs from the untitled mark, so a first message doesn't rename it.
    return thread ?? this.store.putSession({ ...this.blank(actor, THREAD_TITLE), thread: true });
  }

  /** Adds the message to the open topic, and notes the work that it handed over. */
  post(session_id: string, fields: NewMessage): Message {
    const { store } = this;
    return store.transaction(() => {
      const session = store.session(session_id);
      // The chat may have been deleted while the caller was waiting, as in a hand-off. Throwing
      // before the first write keeps a message from landing in no chat.
      if (!session) throw noSuchChat();
      const at = this.clock.now();
      const message = store.addMessage({ ...fields, session_id, segment_id: this.topics.open(session_id).id });
      for (const dispatch of message.dispatches ?? []) {
        // One record per chat and matter. In the spread below, a stored record overrides the new
        // `at` and the empty `reported`, so handing the same matter over again refreshes its
        // details without posting old reports twice.
        const id = `${session_id}/${dispatch.matter_id}`;
        store.putDispatch({
          id,
          session_id,
          person_id: session.person_id,
          at,
          reported: [],
          ...store.dispatch(id),
          ...dispatch,
        });
      }
      // `has_attachments` is only ever set here, so one message with files marks the chat for
      // good.
      store.putSession({
        ...session,
        title: titleAfter(session, message),
        updated_at: at,
        ...(message.attachments && { has_attachments: true }),
      });
      return message;
    });
  }

  /** The same for what the assistant says. */
  say(session_id: string, fields: Omit<NewMessage, "id" | "role" | "at">): Message {
    return this.post(session_id, { id: newId("fmsg"), role: "assistant", at: this.clock.now(), ...fields });
  }

  private blank({ person_id }: Actor, title: string): Omit<Session, "seq"> {
    const now = this.clock.now();
    return { id: newId("fchat"), person_id, title, created_at: now, updated_at: now };
  }
}

function titleAfter({ title }: Session, message: Message): string {
  // A user message of images alone, with empty text and no attachments, leaves the chat untitled,
  // and the next one that says something names it.
  const saysSomething = message.role === "user" && (message.text !== "" || message.attachments !== undefined);
  return title === FREE_CHAT_UNTITLED && saysSomething ? ruleSummary([message]).title : title;
}

function noSuchChat(): ApiError {
  return new ApiError("not_found", "没有这条对话（可能已经删了）");
}
