import { createHash } from "node:crypto";
import { canonicalJson } from "@plenvaro/contracts";

export type OutboxStatus =
  | "prepared"
  | "sending"
  | "accepted_by_provider"
  | "confirmed"
  | "sent_unknown"
  | "failed_retryable"
  | "failed_terminal";

export type OutboxResolution = "confirm" | "requeue" | "fail_terminal";

/** One send that must happen at most once. It holds ids, codes and times, never a body or a recipient. */
export interface OutboxRow {
  readonly id: string;
  readonly workspace_id: string;
  /** One logical send has one key. */
  readonly idempotency_key: string;
  /** Only rows that carry out a card are drained. */
  readonly approval_item_id?: string;
  readonly thread_ref: string;
  /** The id that the message is sent with, in every attempt. */
  readonly message_id: string;
  readonly payload_hash: string;
  /** Counts the key's earlier rows, each of which ended `failed_terminal`. Absent on the first. */
  readonly generation?: number;
  readonly created_at_ms: number;
  status: OutboxStatus;
  /** Claims so far. */
  attempts: number;
  next_at_ms?: number | undefined;
  /** Checks that found nothing. */
  reconcile_attempts: number;
  reconcile_next_at_ms?: number | undefined;
  /** From then on the row waits for a person. */
  reconcile_exhausted_at_ms?: number | undefined;
  /** "send_result", "manual", or the name of the evidence that was read back. */
  confirmation_source?: string | undefined;
  /** The provider's id of the message. */
  external_id?: string | undefined;
  /** A reason code. */
  last_error?: string | undefined;
  lease_until_ms?: number | undefined;
  resolved_by?: string | undefined;
  resolution?: OutboxResolution | undefined;
  resolution_note?: string | undefined;
  warning?: string | undefined;
  updated_at_ms: number;
}

/** What a conditional write compares. `attempts` tells two claims of one millisecond apart. */
export type OutboxVersion = Pick<OutboxRow, "status" | "updated_at_ms" | "attempts">;

/** How a channel classifies a send that failed. `token` is a reason code, such as "connect_failed". */
export interface SendFailure {
  status: "failed_retryable" | "sent_unknown" | "failed_terminal";
  token: string;
}

export interface ReconcileEvidence {
  source: string;
}

/** Nothing leads from `sent_unknown` back to a send but a person's "requeue". */
const TRANSITIONS: Readonly<Record<OutboxStatus, readonly OutboxStatus[]>> = {
  prepared: ["sending", "failed_terminal"],
  sending: ["accepted_by_provider", "confirmed", "failed_retryable", "failed_terminal", "sent_unknown"],
  accepted_by_provider: ["confirmed"],
  sent_unknown: ["confirmed", "failed_terminal", "prepared"],
  failed_retryable: ["sending", "failed_terminal"],
  confirmed: [],
  failed_terminal: [],
};

export function canTransition(from: OutboxStatus, to: OutboxStatus): boolean {
  return TRANSITIONS[from].includes(to);
}

export function outboxId(workspace_id: string, idempotency_key: string, generation = 0): string {
  const name = `${workspace_id}|${idempotency_key}${generation > 0 ? `|g${generation}` : ""}`;
  return `obx_${sha256(name).slice(0, 16)}`;
}

export interface OutboxPayload {
  to: readonly string[];
  subject?: string | undefined;
  text: string;
  in_reply_to?: string | undefined;
  /** Whatever tells one file from another, such as its name and its hash. */
  attachments?: readonly unknown[] | undefined;
}

/** Stands for what was approved. The order, case and padding of the recipients don't count. */
export function outboxPayloadHash({ to, subject, text, in_reply_to, attachments }: OutboxPayload): string {
  return sha256(
    canonicalJson({
      to: to.map((recipient) => recipient.trim().toLowerCase()).toSorted(),
      subject: subject ?? "",
      text,
      in_reply_to: in_reply_to ?? null,
      ...(attachments?.length ? { attachments } : {}),
    }),
  );
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}
