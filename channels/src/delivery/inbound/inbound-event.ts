import type { JsonObject, RecordRef } from "@plenvaro/contracts";

export type InboundPart =
  | { type: "text"; text: string }
  | { type: "image" | "file"; mime?: string; name?: string; ref?: string };

export interface InboundActor {
  /** A platform's id, or a mail address. */
  external_id: string;
  display?: string;
  /** The known person or contact behind it. */
  resolved?: RecordRef;
}

/** One message from outside, whatever channel brought it. Its text is outside text: fence it before a model sees it. */
export interface InboundEvent {
  schema_version: 1;
  id: string;
  workspace_id: string;
  /** The name of the adapter that made it. */
  channel: string;
  /** "message" for messages. */
  kind: string;
  received_at: string;
  occurred_at: string;
  /** Two events with one key inside the dedupe window are one message. */
  dedupe_key: string;
  actor: InboundActor;
  thread: { external_id: string; resolved?: RecordRef };
  parts: InboundPart[];
  /** Where the raw store keeps the payload as it came. */
  raw_ref: string;
  secrets_scrubbed: boolean;
  /** A finer origin inside the channel, such as "amazon". */
  sub_channel?: string;
  channel_meta?: JsonObject;
  routing: { role_id?: string };
}

/** An event as its adapter makes it. The pipeline adds the rest. */
export type InboundDraft = Omit<InboundEvent, "id" | "routing" | "actor"> & { actor: Omit<InboundActor, "resolved"> };

export interface ChannelHealth {
  ok: boolean;
  detail?: string;
}

/** What a channel offers the pipeline. What it sends, and what it answers to that, is each channel's own. */
export interface PipelineAdapter<Outbound = never, Sent = unknown> {
  readonly name: string;
  capabilities(): Record<string, boolean>;
  start(): void | Promise<void>;
  stop(): void | Promise<void>;
  /** Checks and converts one raw message, scrubs its text of secrets and stores the raw payload. */
  toInbound(raw: unknown, workspace_id: string): InboundDraft | Promise<InboundDraft>;
  send(message: Outbound): Promise<Sent>;
  health(): ChannelHealth | Promise<ChannelHealth>;
}

export function textOfEvent({ parts }: Pick<InboundEvent, "parts">): string {
  return parts.flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n");
}
