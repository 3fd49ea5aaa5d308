import { randomBytes } from "node:crypto";
import type {
  AttachmentView,
  ChatImage,
  ChatMessageView,
  ChatSessionView,
  DispatchView,
  TopicView,
} from "@plenvaro/api";

export interface Session extends ChatSessionView {
  person_id: string;
  /** Grows with every use of one of the person's chats, which are listed by it. */
  seq: number;
  has_attachments?: true;
}

export interface Attachment extends AttachmentView {
  /** Absent or empty when nothing could be read. */
  text?: string;
}

/** A message before it has its place in a chat. */
export interface NewMessage extends Omit<ChatMessageView, "segment_id" | "attachments" | "images"> {
  attachments?: Attachment[];
  images?: ChatImage[];
  /** Its text repeats what came from outside, such as a mail's subject. */
  quotes_outside?: true;
}

export interface Message extends Omit<NewMessage, "images"> {
  session_id: string;
  segment_id: string;
  /** Its place in the chat. */
  seq: number;
  /** Their bytes are stored apart, so that reading a chat doesn't read them. */
  images?: { mime: string }[];
}

/** One topic of a chat. The last one is open. */
export interface Segment extends TopicView {
  session_id: string;
  /** The first messages, up to and with `upto`, reach the model only as this summary. */
  compact?: { upto: string; summary: string };
  /** The list of the topics before it, as the model sees it. */
  earlier?: string;
}

export interface Dispatch extends DispatchView {
  id: string;
  session_id: string;
  person_id: string;
  at: string;
  /** The keys of the reports that were posted. */
  reported: string[];
}

export function newId(prefix: "fchat" | "fmsg" | "fseg" | "frun"): string {
  return `${prefix}_${randomBytes(12).toString("hex")}`;
}

export function sessionView({ id, title, created_at, updated_at, thread }: Session): ChatSessionView {
  return { id, title, created_at, updated_at, thread };
}

export function topicView({ id, n, started_at, title, summary }: Segment): TopicView {
  return { id, n, started_at, title, summary };
}

/** Without the text of its files and the bytes of its images. */
export function messageView(message: Omit<NewMessage, "images"> & Partial<Message>): ChatMessageView {
  const { session_id: _session, seq: _seq, quotes_outside: _outside, attachments, images, ...shown } = message;
  return {
    ...shown,
    images: images?.map(({ mime }) => ({ mime })),
    attachments: attachments?.map(({ name, chars, unreadable }) => ({ name, chars, unreadable })),
  };
}
