/*
 * Works out what a person may do about a card's mail, and carries out what they choose. Both
 * halves start from the outbox: sendProgressOf adds the permitted actions to the derived status,
 * while actOnSend looks up the latest row under the card's id again and goes by that, not by what
 * was offered earlier.
 */
import type { SendAction, SendActionRequest, SendProgress } from "@plenvaro/api/routes/cards/lifecycle";
import { SEND_CANCELLED_REASON } from "@plenvaro/channels/delivery";
import type { ApprovalItem } from "@plenvaro/contracts";
import type { Road } from "../channels.ts";
import { resolveOutbox } from "./resolution.ts";
import { mailSendStatusOf } from "./send-progress.ts";

const ALLOWED = new Map<SendProgress["state"], readonly SendAction[]>([
  ["sent_unknown", ["confirm_sent", "resend", "cancel"]],
  ["failed_retryable", ["resend", "cancel"]],
  ["failed_final", ["resend", "cancel"]],
  ["blocked", ["resend", "cancel"]],
]);

const RESOLUTIONS = { confirm_sent: "confirm", resend: "requeue", cancel: "fail_terminal" } as const;

/** How a mail card's send stands, and what a person may do about it. */
export function sendProgressOf(road: Road, card: ApprovalItem): SendProgress | undefined {
  const status = mailSendStatusOf(road, card);
  // Actions are offered only while the card is apply_failed. A state that the map lacks, such as
  // queued, leaves the allow member out altogether.
  const allow = status && card.state === "apply_failed" ? ALLOWED.get(status.state) : undefined;
  return status && { ...status, ...(allow && { allow }) };
}

export async function actOnSend(
  road: Road,
  card: ApprovalItem,
  request: SendActionRequest & { by: string },
): Promise<void> {
  const { brand, outbox } = road;
  const { action, by, note } = request;
  const row = outbox.latest(card.id);
  if (row?.status === "sent_unknown") {
    await resolveOutbox(road, { outbox_id: row.id, resolution: RESOLUTIONS[action], by, note });
  } else if (action === "resend") {
    await brand.cards.retryApply(card.id, by);
  } else if (action === "cancel") {
    // A card can fail without a row, as when its sender was held before the first try. Then only
    // the card is abandoned.
    if (row) outbox.giveUpRetry(row, SEND_CANCELLED_REASON, brand.clock.now());
    await brand.cards.abandonApply(card.id, by, note || "不再重试");
  }
}
