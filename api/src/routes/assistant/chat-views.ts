import type { JsonObject } from "@plenvaro/contracts";

export interface ChatSessionView {
  id: string;
  title: string;
  created_at: string;
  updated_at: string;
  /** The person's one long conversation, where notes and meeting plans arrive. */
  thread?: true;
}

export interface ChatMessageView {
  id: string;
  role: "user" | "assistant";
  text: string;
  at: string;
  segment_id?: string;
  /** Each is fetched by its place in this list. */
  images?: { mime: string }[];
  attachments?: AttachmentView[];
  /** The one that wrote it: source and model, joined by a slash. */
  model?: { id: string };
  /** The earlier message that it answers, when that was chosen. */
  reply_to?: string;
  /** What the person was told while it was written, such as that another source stood in. */
  notices?: string[];
  /** What it cost on the Plenvaro cloud. */
  credits?: number;
  stopped?: true;
  error?: string;
  dispatches?: DispatchView[];
  report?: ProgressReport;
  inbound?: InboundNote;
  fanout?: FanoutPlan;
  fanout_summary?: FanoutSummary;
}

export interface AttachmentView {
  name: string;
  /** Of the text that was read from it. */
  chars: number;
  /** Why it, or a part of it, wasn't read. */
  unreadable?: string;
}

/** Work that the chat handed to a position. */
export interface DispatchView {
  matter_id: string;
  title: string;
  position_name: string;
  position_id?: string;
  duty_name?: string;
}

export interface ProgressReport {
  kind: "done" | "decide" | "failed";
  matter_id: string;
  position_name: string;
  approval_item_id?: string;
}

/** How far the assistant got with a message that no position covers. */
export interface InboundNote {
  message_id: string;
  status: string;
  /** The company facts that an answer still needs. */
  missing: string[];
}

export interface FanoutPlan {
  batch_id: string;
  title: string;
  source: { name: string; kind: string; meeting_id?: string };
  items: FanoutItemView[];
  /** Those among which the person can pick. */
  positions?: { position_id: string; name: string }[];
  /** Of a meeting. */
  summary?: string;
  followups?: JsonObject[];
}

export interface FanoutItemView {
  id: string;
  kind: "task" | "note" | "memory";
  text: string;
  why?: string;
  due?: string;
  quote?: string;
  position_id?: string;
  position_name?: string;
  role_id?: string;
  duty_name?: string;
  /** A note for the whole brand. */
  brand?: true;
  /** It is held until the person picks a position. */
  unsure?: { reason: string };
  /** What a meeting's processor held it for. */
  flags?: string[];
  skipped?: boolean;
  /** When sending it was first begun. */
  tried_at?: string;
  /** Why that failed. */
  error?: string;
  sent?: { matter?: { id: string; title: string }; note_card_id?: string; memory_id?: string };
  /** The chat has said that it was sent. */
  told?: true;
}

/** What a person changes about one item when they confirm a plan. */
export interface FanoutPick {
  id: string;
  position_id?: string;
  skip?: boolean;
}

export interface FanoutSummary {
  batch_id: string;
  note_card_ids: string[];
  notes_undone_at?: string;
  notes_undone?: number;
}

export interface TopicView {
  id: string;
  /** Its number in the conversation, from 1. */
  n: number;
  started_at: string;
  /** The open topic has neither. */
  title?: string;
  summary?: string;
}

export interface AssistantMemory {
  id: string;
  person_id: string;
  at: string;
  text: string;
  written_by: "ai" | "person";
  reason?: string;
  session_id?: string;
}

export type TurnFrame =
  | { type: "user"; user: ChatMessageView }
  | { type: "text" | "reasoning" | "notice"; text: string }
  /** Drop the text and reasoning that came since the last "answer". */
  | { type: "reset" }
  | { type: "tool"; name: string }
  /** As it is stored. It takes the place of what was streamed. */
  | { type: "answer"; answer: ChatMessageView }
  | { type: "remembered"; memories: AssistantMemory[] }
  | { type: "steered"; mode: "inserted" | "queued"; user: ChatMessageView }
  | { type: "error"; message: string };
