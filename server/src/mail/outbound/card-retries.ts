import { isApprovedApproval } from "@plenvaro/contracts";
import { TxnError } from "@plenvaro/txn";
import type { Brand } from "../../assembly/brand.ts";
import { cards as cardsFeature } from "../../cards/feature.ts";
import type { Settlement } from "../slots.ts";

const ABANDONED = "不确定发没发出去，有人决定不再发了。";
const ORPHANED = "发送做到一半停了，信还没有发出去，现在重新发。";

export interface RetryRequest {
  approval_item_id: string;
  /** "orphan": the row was prepared, and whoever did that never went on. */
  kind: "retry" | "orphan";
}

/** Only "retried" means that the card was applied anew. */
export type RetryOutcome = "gone" | "busy" | "retried" | "held" | "blocked";

/** Sends a due row again by applying its card again, so that every check before a send holds for the retry too. */
export async function retryDelivery(brand: Brand, { approval_item_id: id, kind }: RetryRequest): Promise<RetryOutcome> {
  const { cards, server } = brand;
  const card = cards.get(id);
  if (!card) return "gone";
  if (card.state === "applying") {
    if (kind !== "orphan") return "busy";
    await server.shared(cardsFeature).txn.executor.failApproval(id, ORPHANED, { from_applying: true });
  } else if (card.state !== "apply_failed") {
    return isApprovedApproval(card) ? "busy" : "gone";
  }
  try {
    await cards.retryApply(id, server.startup.person_id);
    return "retried";
  } catch (error) {
    return error instanceof TxnError && error.code === "conflict" ? "held" : "blocked";
  }
}

/** Ends a failed card as its row ended. For a mail that was sent, the retry finds the row and sends nothing. */
export async function settleApprovalOnResolution(brand: Brand, { row, outcome, by }: Settlement): Promise<void> {
  const card = row.approval_item_id === undefined ? undefined : brand.cards.get(row.approval_item_id);
  if (card?.state !== "apply_failed") return;
  if (outcome === "gave_up") await brand.cards.abandonApply(card.id, by, ABANDONED);
  else await retryDelivery(brand, { approval_item_id: card.id, kind: "retry" });
}
