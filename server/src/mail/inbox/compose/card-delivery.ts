import type { ApprovalItem, ExecutionResult } from "@plenvaro/contracts";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { bodyOf } from "../cards.ts";
import type { InboxContext } from "../context.ts";

function refused(message: string): ExecutionResult {
  return { status: "failed", error: { message, retryable: false } };
}

/**
 * Sends a card of the inbox through the outbox, under the card's id.
 * @param obstacle Why it must not leave any more. A mail that has left already, or may have, is still told as it is.
 */
export async function deliverCard(
  { mailboxes }: InboxContext,
  card: ApprovalItem,
  obstacle?: string,
): Promise<ExecutionResult> {
  const status = mailboxes.outboxRowFor(card.id)?.status ?? "prepared";
  if (obstacle && ["prepared", "failed_retryable", "failed_terminal"].includes(status)) return refused(obstacle);
  return (await mailboxes.deliver(card)) ?? refused("没发出去：要用的那只邮箱没有连接。连上后再发一次。");
}

export function deliverRuleDraft(context: InboxContext, card: ApprovalItem): Promise<ExecutionResult> {
  const isWhole = context.store.get(textOf(recordOf(card.payload).message_id)) && bodyOf(card).text.trim();
  return deliverCard(context, card, isWhole ? undefined : "没发出去：原来那封信不在了，或者回信是空的。");
}
