import { OPEN_APPROVAL_STATES, type ApprovalItem } from "@plenvaro/contracts";
import { recordOf, textsOf } from "@plenvaro/contracts/lenient";
import type { HandoffItem } from "@plenvaro/work";
import type { DeskContext } from "../desk-context.ts";
import { cardsToTake, optionsFor, takeOver } from "./taking-over.ts";

export const HANDOFF_CARD_KIND = "work_handoff";

/** What a client sends when the person rejects a card and gives no reason. */
const NO_REASON = "no_reason";

/** Asks the receiver. Asking again after a crash gives the same card. */
export async function issueCard(desk: DeskContext, { ref, title, handoff }: HandoffItem): Promise<void> {
  const { brand, work, chart } = desk;
  const takes = cardsToTake(desk, ref, handoff).map(({ id }) => id);
  const lines = [handoff.note, takes.length > 0 && `接下后，${takes.length} 张等批的卡也一起转给你。`].filter(Boolean);
  const card = await brand.cards.propose({
    kind: HANDOFF_CARD_KIND,
    dedupe_key: `handoff:${ref.kind}:${ref.id}:${handoff.to}`,
    title: `${chart.personName(handoff.from)} 想把「${title}」交给你`,
    summary: lines.join("\n") || "接下就归你；不接就留在对方手里。",
    payload: { object: ref.kind, id: ref.id, takes },
    options: optionsFor(desk, ref, handoff.to).map(({ id, label }) => ({ id, label })),
    proposer: { kind: "person", id: handoff.from },
    subject: { object: { type: ref.kind, id: ref.id }, [`${ref.kind}_id`]: ref.id },
    evidence: { source_events: [], provenance: { seen: [] } },
    routing: {
      recipients: [{ person: handoff.to, via: "explicit" }],
      rule: "explicit",
      // Nobody else can answer for the receiver.
      escalation: { after_hours: 24, business_hours: false, chain: [], escalated_at: [] },
      separation_of_duties: false,
    },
    priority: "queue",
    expires_at: handoff.expires_at,
  });
  work.attachHandoffCard(ref, card.id);
}

/** Ends a pending handoff as its card has ended. Only the receiver's own yes or no counts as an answer. */
export function followCard(desk: DeskContext, item: HandoffItem, card: ApprovalItem): void {
  const { work, chart } = desk;
  const { ref, handoff } = item;
  const { state, decision } = card;
  if (state === "withdrawn") work.withdrawHandoff(ref, handoff.from);
  if (decision?.by !== handoff.to || decision.action === "defer") return;
  if (decision.action === "reject") {
    const reason = decision.reason === NO_REASON ? undefined : decision.reason;
    work.declineHandoff(ref, { person: decision.by, reason, label: chart.personName });
    return;
  }
  // The position that they picked may have been given up since the card was made.
  const options = optionsFor(desk, ref, handoff.to);
  const option = options.find(({ id }) => id === decision.selected_option_id) ?? options[0];
  takeOver(desk, item, { option, takes: textsOf(recordOf(card.payload).takes) });
}

/** Closes the open cards that no pending handoff waits on. */
export async function retireCards({ brand, work }: DeskContext): Promise<void> {
  const awaited = new Set(work.handoffItems({ state: "offered" }).map(({ handoff }) => handoff.card_id));
  for (const { id } of brand.cards.list({ kind: HANDOFF_CARD_KIND, state: OPEN_APPROVAL_STATES })) {
    if (!awaited.has(id)) await brand.cards.expireNow(id, "handoff_ended");
  }
}
