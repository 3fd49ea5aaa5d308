import type { ApprovalInput, ApprovalItem, ApprovalState } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { Brand } from "../assembly/brand.ts";

type Question = Pick<ApprovalInput, "kind" | "dedupe_key" | "title" | "summary" | "subject" | "payload" | "options">;

const CHOSEN_STATES: ReadonlySet<ApprovalState> = new Set(["approved", "approved_edited", "applied"]);

/** Raises a card that only a person can decide: for the brand's owner, and for whoever else is named. */
export function askOwner(brand: Brand, question: Question, alsoFor: readonly string[] = []): Promise<ApprovalItem> {
  const owner = brand.anchor()?.person_id ?? brand.server.startup.person_id;
  return brand.cards.propose({
    ...question,
    proposer: { kind: "system", id: "mail" },
    evidence: { source_events: [], provenance: { seen: [] } },
    automation: { level_at_creation: "L1" },
    routing: {
      recipients: [...new Set([...alsoFor, owner])].map((person) => ({ person, via: "explicit" })),
      rule: "explicit",
      escalation: { after_hours: 24, business_hours: true, chain: [], escalated_at: [] },
      separation_of_duties: false,
    },
    priority: "queue",
  });
}

/** Nothing unless the card was approved with one of its own options. */
export function chosenOptionOf({ state, decision, options = [] }: ApprovalItem): string | undefined {
  const chosen = decision?.selected_option_id ?? textOf(membersOf(decision?.edited_payload).selected_option_id);
  return CHOSEN_STATES.has(state) ? options.find(({ id }) => id === chosen)?.id : undefined;
}
