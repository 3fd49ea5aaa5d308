import { hash } from "node:crypto";
import type { Actor, ApprovalInput, ApprovalItem } from "@plenvaro/contracts";
import { INSTRUCTION_RULE_CARD_KIND } from "@plenvaro/contracts/cards";
import { cutText } from "@plenvaro/contracts/text";
import type { DeskContext } from "../queue/desk-cards.ts";

const LONGEST_TITLE = 60;

export interface RuleProposal extends Required<Actor> {
  /** The card on which the guidance was given. */
  item: ApprovalItem;
  text: string;
  /** The site chat that it was about. */
  chat?: { session_id: string };
}

/** Gives the card on which the rule waits, or nothing when the precheck refused its text. */
export async function proposeInstructionRule(
  { brand, slots }: DeskContext,
  proposal: RuleProposal,
): Promise<ApprovalItem | undefined> {
  const card = await brand.cards.propose(ruleCardOf(proposal));
  if (card.state === "blocked") return undefined;
  const catalog = await slots.catalog?.(brand);
  await catalog?.record?.({
    kind: "rule",
    id: `rule:${card.id}`,
    title: cutText(proposal.text, LONGEST_TITLE),
    summary: "指导落成的规矩：批了写进这条职责的规矩",
    owner: proposal.person_id,
    layer: "personal",
    used_by_positions: [proposal.assignment_id],
    runs_30d: 0,
    workspace_id: brand.id,
  });
  return card;
}

function ruleCardOf({ item, text, chat, ...actor }: RuleProposal): Omit<ApprovalInput, "workspace_id"> {
  const role_id = item.role_id ?? actor.role_id;
  return {
    kind: INSTRUCTION_RULE_CARD_KIND,
    role_id,
    // Each person's own: the same words from a colleague would otherwise revise a card that they can't see.
    dedupe_key: [INSTRUCTION_RULE_CARD_KIND, role_id, actor.person_id, hash("sha256", text)].join(":"),
    // The text itself stands only in the payload, where the precheck looks for secrets.
    title: "把这条指导记成规矩？",
    summary: "批准之后，这条职责以后每次做事都照着来。",
    payload: { rule: text, source_card_id: item.id, source_title: item.title, ...(chat && { chat }) },
    proposer: { kind: "person", id: actor.person_id, assignment_id: actor.assignment_id },
    subject: { object: { type: "role", id: role_id }, matter_id: item.subject.matter_id },
    evidence: { source_events: [], provenance: { seen: [] } },
    // It binds every holder of the role, so the organisation says who approves it.
    routing: {
      recipients: [],
      rule: "scope_manager",
      escalation: { after_hours: 24, business_hours: true, chain: ["owner"], escalated_at: [] },
      separation_of_duties: false,
    },
    priority: "queue",
  };
}
