import { MANDATE_DECIDER, OPEN_APPROVAL_STATES, type ApprovalItem } from "@plenvaro/contracts";
import type { CardOutcome, TimeRange } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import type { PersonCardFilter } from "../cards/brand-cards.ts";

/** The cards that wait for this person's decision. */
export function waitingCards(brand: Brand, person_id: string): ApprovalItem[] {
  return indexed(brand, { person_id, order: "queue" });
}

/** Of all that wait for anybody in the brand. */
export function openCards(brand: Brand): ApprovalItem[] {
  return brand.cards.list({ state: OPEN_APPROVAL_STATES });
}

/** What became of the person's cards that were last touched in the range. Open ones have no outcome yet. */
export function outcomesIn(brand: Brand, person_id: string, { from, to }: TimeRange): CardOutcome[] {
  const [since_ms, until_ms] = [Date.parse(from), Date.parse(to) - 1];
  const ended = indexed(brand, { person_id, order: "ended", since_ms, until_ms });
  // A blocked proposal reached nobody, so it is in nobody's index.
  const blocked = brand.cards
    .list({ state: ["blocked"] })
    .filter(({ routing }) => routing.recipients.some(({ person }) => person === person_id))
    .filter(({ updated_at }) => Date.parse(updated_at) >= since_ms && Date.parse(updated_at) <= until_ms);
  return [...ended, ...blocked].map(outcomeOf);
}

export function outcomeOf(card: ApprovalItem): CardOutcome & Pick<ApprovalItem, "id" | "kind" | "state"> {
  const { id, kind, state, automation, decision } = card;
  return {
    id,
    kind,
    state,
    auto_approved: automation.auto_approved || state === "auto_approved",
    decided_by_person: decision !== undefined && decision.by !== MANDATE_DECIDER,
    applied: state === "applied",
    blocked: state === "blocked",
  };
}

function indexed({ cards }: Brand, filter: PersonCardFilter): ApprovalItem[] {
  return cards.idsOf(filter).flatMap((id) => cards.get(id) ?? []);
}
