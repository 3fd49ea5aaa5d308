import type { ApprovalPriority } from "@plenvaro/contracts";
import { timeOf } from "@plenvaro/contracts/lenient";
import type { DeckCard } from "../deck-card.ts";
import { BAND_ORDER } from "../keys/bands.ts";
import { isOutboundPostPayload } from "../keys/verbs.ts";

export const WAITING_CLASSES = ["customer_waiting", "nobody_waiting"] as const;
export type WaitingClass = (typeof WAITING_CLASSES)[number];

const PRIORITY_RANK: Record<ApprovalPriority, number> = { immediate: 0, queue: 1, digest: 2 };

/** Later than any date. Unlike Infinity it can be subtracted from itself. */
const NO_DEADLINE = Number.MAX_SAFE_INTEGER;

/** A customer waits in a chat, for an urgent answer, or for whatever came of a conversation. Nobody waits for a post. */
export function waitingClassOf({ chat, source, kind, priority, detail }: DeckCard): WaitingClass {
  const answers = chat || source === "conversation" || (kind === "outbound_draft" && priority === "immediate");
  return answers && !isOutboundPostPayload(detail.payload) ? "customer_waiting" : "nobody_waiting";
}

export function compareCards(a: DeckCard, b: DeckCard): number {
  return compareRanks(rankOf(a), rankOf(b));
}

/** A new list, the most urgent card first. Each card's times are parsed once. */
export function sortCards(cards: readonly DeckCard[]): DeckCard[] {
  return cards
    .map(rankOf)
    .sort(compareRanks)
    .map(({ card }) => card);
}

function rankOf(card: DeckCard) {
  const deadline = timeOf(card.due_at ?? card.expires_at);
  return {
    card,
    band: BAND_ORDER.indexOf(card.priority_band),
    deadline: Number.isNaN(deadline) ? NO_DEADLINE : deadline,
    priority: PRIORITY_RANK[card.priority],
    inbound: WAITING_CLASSES.indexOf(waitingClassOf(card)),
    created: timeOf(card.detail.created_at),
  };
}

type Rank = ReturnType<typeof rankOf>;

function compareRanks(a: Rank, b: Rank): number {
  return (
    a.band - b.band ||
    a.deadline - b.deadline ||
    a.priority - b.priority ||
    a.inbound - b.inbound ||
    // NaN, where either time can't be read, decides nothing.
    a.created - b.created ||
    Number(a.card.id > b.card.id) - Number(a.card.id < b.card.id)
  );
}
