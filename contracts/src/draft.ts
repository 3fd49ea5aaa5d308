import type { JsonValue } from "./json.ts";

/** The payload of an "outbound_draft" card, as far as every channel shares it. */
export interface OutboundDraft {
  /** The form of the draft: which channel reads it, and how. */
  form?: string;
  channel?: string;
  title?: string;
  body?: string | { subject?: string; text: string };
  /** A person sends the message by hand. */
  manual_send?: boolean;
  /** Not to be sent before this instant. */
  hold_until?: string;
  /** Changes that have to be applied before the message may leave. */
  child_change_ids?: string[];
  redaction_preview?: JsonValue;
  revise_chain?: ReviseChain;
  _translations?: Record<string, JsonValue>;
  [member: string]: unknown;
}

/** The place of a draft among those that replaced one another. */
export interface ReviseChain {
  /** 1 for the first draft. */
  draft_no: number;
  /** The card that this one replaced. */
  prev_id?: string;
  /** The rewrite notes that wait for this draft. */
  notes?: string[];
}
