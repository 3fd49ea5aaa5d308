import { OutboxClaimLostError, reasonOf, type OutboxRow } from "@plenvaro/channels/delivery";
import type { OutgoingMail, SendOutcome } from "@plenvaro/channels/email";
import type { ExecutionResult } from "@plenvaro/contracts";
import type { Channel } from "../channel.ts";
import type { Road } from "../channels.ts";
import { senderHeldMessage } from "./sender-holds.ts";

export type SendResult =
  | { status: "sent"; row: OutboxRow }
  /** It may have left. Reconcile or a person decides, and `onDeliverySettled` tells. */
  | { status: "unknown"; row: OutboxRow; message: string }
  /** It has not left. The outbox retries by itself only for a card: others send again at the row's `next_at_ms`. */
  | { status: "failed"; row: OutboxRow; message: string; retryable: boolean }
  /** Nothing was tried. */
  | { status: "refused"; reason: "no_mailbox" | "halted" | "sender_held" | "payload_drift"; message: string };

const NO_MAILBOX = "没发出去：要用的那只邮箱没有连接。连上后再发一次。";
const HALTED = "没发出去：现在处于急停中，解除后再发。";
const DRIFTED = "没发出去：这封信和上一次要发的内容不一样了。请重新起草一封。";

/** The one way by which a mail leaves. */
export async function sendThrough(road: Road, channel: Channel | undefined, mail: OutgoingMail): Promise<SendResult> {
  if (channel && !channel.folders && channel.account.sent_copy) await channel.listFolders();
  // What has left, or may have, is told as it is: a refusal would invite sending it again.
  const earlier = road.outbox.latest(mail.idempotency_key);
  if (earlier && !maySendAgain(earlier)) return resultOfRow(earlier);
  if (!channel) return { status: "refused", reason: "no_mailbox", message: NO_MAILBOX };
  if (road.brand.halt.isHalted("outbound")) return { status: "refused", reason: "halted", message: HALTED };
  const hold = road.holds.of(channel.account.connection_id);
  if (hold) return { status: "refused", reason: "sender_held", message: senderHeldMessage(hold) };

  let outcome: SendOutcome;
  try {
    outcome = await channel.adapter.send(mail);
  } catch (error) {
    const row = error instanceof OutboxClaimLostError ? road.outbox.get(error.outbox_id) : undefined;
    if (!row) throw error;
    return resultOfRow(row);
  }
  const { kind, row, sender_mismatch } = outcome;
  if (kind === "payload_drift") return { status: "refused", reason: "payload_drift", message: DRIFTED };
  return resultOfRow(sender_mismatch ? await road.holds.impose(channel.account, row, sender_mismatch) : row);
}

export function resultOfRow(row: OutboxRow): SendResult {
  if (wasSent(row)) return { status: "sent", row };
  if (!maySendAgain(row)) return { status: "unknown", row, message: reasonOf(row) ?? "正在发送，还不知道发没发出去" };
  const message = reasonOf(row) ?? `没发出去（${row.last_error ?? row.status}）`;
  return { status: "failed", row, message, retryable: row.status !== "failed_terminal" };
}

/** As the executor books it on a card. */
export function executionResultOf(result: SendResult): ExecutionResult {
  if (result.status === "refused") return { status: "failed", error: { message: result.message, retryable: false } };
  const { id, status } = result.row;
  if (result.status === "sent") {
    const outcome_ref = { type: "outbox", id };
    return { status: "ok", execution_id: id, outcome_ref, ...(status === "confirmed" && { readback: "verified" }) };
  }
  const retryable = result.status === "failed" && result.retryable;
  return { status: result.status, execution_id: id, error: { message: result.message, retryable } };
}

export function wasSent({ status }: OutboxRow): boolean {
  return status === "accepted_by_provider" || status === "confirmed";
}

function maySendAgain({ status }: OutboxRow): boolean {
  return status === "prepared" || status === "failed_retryable" || status === "failed_terminal";
}
