import type { SendState } from "@plenvaro/contracts/cards";
import type { OutboxRow, OutboxStatus } from "./outbox-row.ts";

/** Stands behind the reason code of a row whose attempts ran out. */
export const RETRY_EXHAUSTED_SUFFIX = ":retries_exhausted";
/** The reason with which a person's cancellation gives a row up begins with this. */
export const SEND_CANCELLED_REASON = "send_cancelled";

/** What people are shown of one send. */
export interface SendStatus<Allow = never> {
  channel: string;
  /** "blocked": it waits, but its sender is on hold. */
  state: SendState | "blocked";
  route: string;
  attempts: number;
  reason?: string;
  next_retry_at?: string;
  link?: string;
  confirmed_by?: "provider" | "readback" | "manual";
  /** A reason code, never a body or a recipient. */
  evidence?: { log: string };
  /** What the person may do about it. */
  allow?: Allow;
  updated_at: string;
}

export interface SendStatusOptions<Allow> {
  channel: string;
  /** The text of a hold on the sender. */
  hold?: string | undefined;
  route?: string;
  link?: string | undefined;
  allow?: Allow;
}

const STATES: Readonly<Record<OutboxStatus, SendState>> = {
  prepared: "queued",
  sending: "sending",
  accepted_by_provider: "sent_confirmed",
  confirmed: "sent_confirmed",
  sent_unknown: "sent_unknown",
  failed_retryable: "failed_retryable",
  failed_terminal: "failed_final",
};

const REASONS = new Map([
  ["smtp_auth_failed", "邮箱登录失效了，要重新授权"],
  ["connect_failed", "连不上邮件服务器"],
]);

export function sendStateOfOutbox(row: OutboxRow): SendState {
  return row.status === "failed_terminal" && wasCancelled(row) ? "cancelled" : STATES[row.status];
}

function wasCancelled({ resolution, last_error = "" }: OutboxRow): boolean {
  return (
    resolution === "fail_terminal" ||
    last_error === "manual_fail_terminal" ||
    last_error.startsWith(SEND_CANCELLED_REASON) ||
    last_error.startsWith("draft_gone")
  );
}

export function reasonOf({ status, attempts, last_error = "" }: OutboxRow): string | undefined {
  if (status === "sent_unknown") {
    return last_error === "lease_expired" || last_error === "interrupted"
      ? "发到一半Plenvaro重启了，不知道发没发出去"
      : "发送时连接中途断了 / 超时了，不知道发没发出去";
  }
  const isExhausted = status === "failed_terminal" && last_error.includes(RETRY_EXHAUSTED_SUFFIX);
  return isExhausted ? `自动重试 ${attempts} 次都没发出去` : REASONS.get(last_error);
}

export function sendStatusOfOutbox<Allow = never>(
  row: OutboxRow,
  { channel, hold, route = "mail", link, allow }: SendStatusOptions<Allow>,
): SendStatus<Allow> {
  const state = sendStateOfOutbox(row);
  const isBlocked = Boolean(hold) && (state === "queued" || state === "failed_retryable");
  const reason = isBlocked ? hold : reasonOf(row);
  return {
    channel,
    state: isBlocked ? "blocked" : state,
    route,
    attempts: row.attempts,
    ...(reason && { reason }),
    ...(row.next_at_ms !== undefined && { next_retry_at: new Date(row.next_at_ms).toISOString() }),
    ...(link && { link }),
    ...(state === "sent_confirmed" && { confirmed_by: confirmedBy(row) }),
    ...(row.last_error && { evidence: { log: row.last_error } }),
    ...(allow !== undefined && { allow }),
    updated_at: new Date(row.updated_at_ms).toISOString(),
  };
}

function confirmedBy({ confirmation_source = "send_result" }: OutboxRow): "provider" | "readback" | "manual" {
  if (confirmation_source === "manual") return "manual";
  return confirmation_source === "send_result" ? "provider" : "readback";
}
