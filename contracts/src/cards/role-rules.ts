import type { ApprovalItem } from "../approval.ts";
import { MANDATE_DECIDER } from "../decision.ts";
import type { PromptSection } from "../runs/run-request.ts";
import { cutText } from "../text/cut-text.ts";
import { recordOf, recordsOf, textOf } from "../text/lenient.ts";
import { CARD_OUTCOME_STATES } from "./past-cards.ts";

/** A card of this kind proposes one standing rule: the text in its payload's `rule`. */
export const INSTRUCTION_RULE_CARD_KIND = "instruction_rule";
export const ROLE_RULE_MAX_CHARS = 500;

/** After the role's own text and before the rules of its trade. */
const SECTION_ORDER = 30;
/** The option by which a person keeps things as they were before the proposal. */
const KEEP_AS_BEFORE = "before";
const APPROVED_STATES: readonly unknown[] = CARD_OUTCOME_STATES.approved;

const WORDING = {
  zh: { name: "这条职责的规矩", heading: "下面是同事给这条职责定下的规矩，每次做事都照着来：" },
  en: { name: "Duty rules", heading: "Your colleagues have set these rules for this duty. Follow them every time:" },
};

/** What a person has taught a role in one workspace. Every later run of that role carries it. */
export interface RoleRule {
  id: string;
  workspace_id: string;
  role_id: string;
  text: string;
  /** The person who approved it. */
  by: string;
  proposed_by?: string;
  source_card_id?: string;
  /** The title of what it was learnt from. */
  source_title?: string;
  matter_id?: string;
  created_at: string;
}

type DecidedCard = Pick<ApprovalItem, "kind" | "state" | "payload" | "decision">;
export type RuleCard = DecidedCard & Pick<ApprovalItem, "id" | "workspace_id" | "role_id" | "proposer" | "subject">;

/** The rule as it was approved: the person's edit, or else the proposal. */
export function approvedRuleText(card: DecidedCard): string | undefined {
  const { kind, state, payload, decision } = recordOf(card);
  if (kind !== INSTRUCTION_RULE_CARD_KIND || !APPROVED_STATES.includes(state)) return undefined;
  const { selected_option_id, edited_payload } = recordOf(decision);
  const edited = recordOf(edited_payload);
  if ((selected_option_id ?? edited.selected_option_id) === KEEP_AS_BEFORE) return undefined;
  const text = textOf(edited.rule).trim() || textOf(recordOf(payload).rule).trim();
  return text === "" ? undefined : cutText(text, ROLE_RULE_MAX_CHARS);
}

/** Only a person makes a rule: under a mandate an agent would be writing its own instructions. */
export function ruleFromCard(card: RuleCard, id: string, at: string): RoleRule | undefined {
  const text = approvedRuleText(card);
  if (text === undefined) return undefined;
  const { workspace_id, role_id, proposer, subject, decision } = card;
  if (!decision?.by || decision.by === MANDATE_DECIDER || !role_id) return undefined;
  const source_title = textOf(recordOf(card.payload).source_title);
  return {
    id,
    workspace_id,
    role_id,
    text,
    by: decision.by,
    ...(proposer.kind === "person" && { proposed_by: proposer.id }),
    source_card_id: card.id,
    ...(source_title !== "" && { source_title }),
    ...(subject.matter_id !== undefined && { matter_id: subject.matter_id }),
    created_at: at,
  };
}

export function roleRulesSection(rules: readonly Pick<RoleRule, "text">[], lang = "zh"): PromptSection | undefined {
  const texts = recordsOf(rules)
    .map(({ text }) => textOf(text).trim())
    .filter((text) => text !== "");
  if (texts.length === 0) return undefined;
  const { name, heading } = WORDING[lang === "zh" ? "zh" : "en"];
  const lines = [heading, ...texts.map((text) => `- ${text}`)];
  return { id: "role_rules", name, order: SECTION_ORDER, text: lines.join("\n") };
}
