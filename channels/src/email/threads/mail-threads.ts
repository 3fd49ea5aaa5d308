import type { OutboxStore } from "../../delivery/outbox/outbox-store.ts";
import type { MessageRecord } from "../../messages/message.ts";
import type { MessageStore } from "../../messages/store/message-store.ts";
import type { Mail } from "../parsing/parse-mail.ts";
import { CONTENT_ID_PREFIX, isReplySubject } from "./reply-headers.ts";
import { pickThreadBySubject } from "./subject-fallback.ts";
import { MemoryThreadStore, mergeThread, type ThreadUpdate } from "./thread-store.ts";

/** How much stored mail fills the thread store after a start. */
const RECALLED_MAILS = 1000;

type Threaded = Omit<Mail, "mime">;

export interface ThreadSources {
  threads?: MemoryThreadStore | undefined;
  messages?: MessageStore | undefined;
  /** Knows our own mail before its copy has been read back, and where the provider keeps none. */
  outbox?: Pick<OutboxStore, "byMessageId"> | undefined;
}

/** Tells which conversation a mail belongs to. A thread's id is the Message-ID of its first mail, as far as that is known. */
export class MailThreads {
  private readonly recent: MemoryThreadStore;
  private readonly messages: ThreadSources["messages"];
  private readonly outbox: ThreadSources["outbox"];
  private recalled = false;

  constructor({ threads = new MemoryThreadStore(), messages, outbox }: ThreadSources) {
    this.recent = threads;
    this.messages = messages;
    this.outbox = outbox;
  }

  /** Files the mail under its thread, and answers the thread's id. */
  place(mail: Threaded, account: string): string {
    this.recall();
    const thread_id =
      this.storedThreadOf(mail.message_id) ?? this.linkedThread(mail) ?? this.unlinkedThread(mail, account);
    this.note(thread_id, mail);
    return thread_id;
  }

  /** Notes what a sub-channel's classifier found in a mail of the thread. */
  annotate(thread_id: string, found: Pick<ThreadUpdate, "channel" | "channel_meta">): void {
    const thread = this.recent.get(thread_id);
    if (thread) this.recent.upsert(mergeThread(thread, { ...thread, ...found, at: thread.updated_at }));
  }

  private linkedThread({ message_id, references }: Threaded): string | undefined {
    const ofAncestors = references
      .toReversed()
      .values()
      .map((id) => this.threadOf(id))
      .find(Boolean);
    // Folders are read one after the other, so an answer may have come before this mail.
    const ofAnswers = this.threadOf(message_id);
    if (ofAncestors && ofAnswers && ofAncestors !== ofAnswers) return this.join(ofAncestors, ofAnswers);
    return ofAncestors ?? ofAnswers;
  }

  private unlinkedThread({ message_id, references, subject, from, to, date }: Threaded, account: string): string {
    // Our own address stands in every thread, so for our own mail it is the recipient who tells them apart.
    const other = (from.email === account ? to[0]?.email : from.email) ?? "";
    const isReply = references.length > 0 || isReplySubject(subject);
    const bySubject =
      isReply && pickThreadBySubject({ subject, from: other, at: date, candidates: this.recent.involving(other) });
    if (bySubject) return bySubject.external_id;
    return (references[0] ?? message_id).replace(new RegExp(`^${CONTENT_ID_PREFIX}`), "email-thread:");
  }

  private threadOf(message_id: string): string | undefined {
    return (
      this.storedThreadOf(message_id) ??
      this.outbox?.byMessageId(message_id)?.thread_ref ??
      this.recent.threadNaming(message_id) ??
      this.messages?.thread(message_id)[0]?.thread_id
    );
  }

  private storedThreadOf(message_id: string): string | undefined {
    return this.messages?.withMessageId(message_id)[0]?.thread_id;
  }

  /** A mail has turned up that links two threads. One that a desk has taken keeps its id, since a matter pins it. */
  private join(earlier: string, later: string): string {
    const isTaken = (thread_id: string): boolean =>
      this.messages?.thread(thread_id).some(({ route, linked, handled }) => route !== "inbox" || linked || handled) ??
      true;
    if (!isTaken(later)) return this.rename(later, earlier);
    return isTaken(earlier) ? earlier : this.rename(earlier, later);
  }

  private rename(from: string, to: string): string {
    const records = this.messages?.thread(from) ?? [];
    this.messages?.transaction(() => records.forEach(({ id }) => this.messages?.update(id, { thread_id: to })));
    this.recent.remove(from);
    for (const record of records) this.noteRecord({ ...record, thread_id: to });
    return to;
  }

  private recall(): void {
    if (this.recalled) return;
    for (const record of this.messages?.list({ limit: RECALLED_MAILS }).toReversed() ?? []) this.noteRecord(record);
    this.recalled = true;
  }

  private noteRecord({ message_id, source = "email", ...record }: MessageRecord): void {
    if (source === "email" && message_id !== undefined) this.note(record.thread_id, { ...record, message_id });
  }

  private note(external_id: string, { message_id, references, from, to, cc, subject, date }: Threaded): void {
    const prior = this.recent.get(external_id);
    const participants = [from, ...to, ...cc].map(({ email }) => email);
    const latest = prior && prior.updated_at > date ? { at: prior.updated_at } : { at: date, subject, message_id };
    this.recent.upsert(
      mergeThread(prior, { external_id, participants, references: [...references, message_id], ...latest }),
    );
  }
}
