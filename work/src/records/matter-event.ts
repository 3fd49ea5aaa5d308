import type { EventActor, JsonObject, RecordRef } from "@plenvaro/contracts";

/** A feature may add kinds of its own. */
export type MatterEventKind =
  | "human_message"
  | "agent_message"
  | "status"
  | "run"
  | "todo"
  | "card"
  | "meeting"
  | (string & {});

/** An entry of a matter's timeline. */
export interface MatterEvent {
  id: string;
  matter_id: string;
  /** Stays when the entry is revised. */
  at: string;
  kind: MatterEventKind;
  /** May hold a Markdown link. */
  text: string;
  actor: EventActor;
  run_id?: string;
  todo_id?: string;
  approval_item_id?: string;
  ref?: RecordRef;
  /** What a person is offered to do from here. */
  actions?: JsonObject[];
  /** On the one entry that says a step is being retried. What it holds is the runtime's business. */
  retrying?: JsonObject;
  attachments?: Attachment[];
  /** Why a run stopped to wait for setup, with the `card_id` of the setup card if there is one. */
  blocked?: JsonObject;
  failed?: { code: string; retryable: boolean };
  /** What an agent's message suggests that the person says next. */
  next_suggestion?: string;
  /** A paid service that an agent's message offers. */
  service_offer?: JsonObject;
}

export interface Attachment {
  id: string;
  kind: "image" | "file";
  name: string;
  mime?: string;
  size?: number;
  /** What was read out of it. An image has it once a vision model has seen it. */
  text?: string;
  /** What couldn't be read of it, or why nothing was. */
  unreadable?: string;
  /** The number by which the conversation refers to an image. */
  n?: number;
  /** Whether an image was taken into the brand's library. */
  library?: { state: "saved" | "declined"; asset_id?: string; tags?: string[]; at: string };
}
