import { listOf, numberOf, recordOf, textOf } from "@plenvaro/contracts/lenient";
import type { RuleHit } from "../message.ts";
import { activeRules, type MessageRule, type RuleCondition, type RuleDraft, type RuleMail } from "./rule.ts";
import { senderMatches } from "./senders.ts";

/** With less confidence than this, the model's opinion makes no rule hit. */
export const MESSAGE_RULE_AI_SOFT_FLOOR = 0.6;

const UNSTATED_CONFIDENCE = 0.7;

type Testable = Pick<RuleDraft, "scope" | "when">;

/** What the model is asked about one rule. */
export interface RulePrompt {
  id: string;
  text: string;
}

/** Undefined when it can't be told without the model. */
export function staticTruth({ type, value }: RuleCondition, mail: RuleMail): boolean | undefined {
  switch (type) {
    case "from":
      return senderMatches(value, mail.from_email);
    case "to_account":
      return mail.account?.toLowerCase() === value.toLowerCase();
    case "subject_has":
      return holds(mail.subject, value);
    case "body_has":
      return holds(mail.text, value);
    case "kind":
      return mail.kind === undefined ? undefined : mail.kind === value;
    case "source":
      return (mail.source ?? "email") === value;
    case "has_attachment":
      return mail.has_attachments === value;
    case "ai":
      return undefined;
  }
}

export function ruleInScope({ scope, when }: Testable, mail: RuleMail): boolean {
  if (scope.kind === "personal" && scope.account && scope.account !== mail.account?.toLowerCase()) return false;
  return !when.except?.some((pattern) => senderMatches(pattern, mail.from_email));
}

export function hasAiCondition({ when }: Pick<RuleDraft, "when">): boolean {
  return when.conditions.some(({ type }) => type === "ai");
}

/** `ai` is the model's confidence that the mail fits the rule's description, when it was asked. */
export function evaluateRule(rule: Testable, mail: RuleMail, ai?: number): Omit<RuleHit, "rule_id"> | undefined {
  if (rule.when.conditions.length === 0 || !ruleInScope(rule, mail)) return undefined;
  const truths = fixedTruths(rule, mail);
  if (rule.when.match === "any") {
    if (truths.includes(true)) return { by: "static" };
  } else {
    if (!truths.every(Boolean)) return undefined;
    if (!hasAiCondition(rule)) return { by: "static" };
  }
  const isConfirmed = hasAiCondition(rule) && ai !== undefined && ai >= MESSAGE_RULE_AI_SOFT_FLOOR;
  return isConfirmed ? { by: "ai", confidence: ai } : undefined;
}

/** Whether the model's opinion could change the outcome. */
export function needsAi(rule: Testable, mail: RuleMail): boolean {
  if (!hasAiCondition(rule) || !ruleInScope(rule, mail)) return false;
  const deciding = rule.when.match === "any";
  return !fixedTruths(rule, mail).includes(deciding);
}

/** The hits of the rules that are in force, in the order of their list. `ai` holds confidences by rule id. */
export function ruleHitsOf(rules: readonly MessageRule[], mail: RuleMail, ai?: ReadonlyMap<string, number>): RuleHit[] {
  return activeRules(rules).flatMap((rule) => {
    const hit = evaluateRule(rule, mail, ai?.get(rule.id));
    return hit ? { rule_id: rule.id, ...hit } : [];
  });
}

export function aiRulePrompts(rules: readonly Pick<MessageRule, "id" | "when">[]): RulePrompt[] {
  return rules.map(({ id, when }) => {
    const descriptions = when.conditions.flatMap(({ type, value }) => (type === "ai" ? value : []));
    return { id, text: descriptions.join(when.match === "any" ? "；或者：" : "；并且：") };
  });
}

/** Reads the model's answer about rules. It can make no rule hit that it wasn't asked about. */
export function parseRuleHits(raw: unknown, asked: readonly string[]): { id: string; confidence: number }[] {
  const open = new Set(asked);
  return listOf(raw).flatMap((entry) => {
    const fields = recordOf(entry);
    const id = textOf(entry) || textOf(fields.id) || textOf(fields.rule_id);
    return open.delete(id)
      ? { id, confidence: clampConfidence(numberOf(fields.confidence) ?? UNSTATED_CONFIDENCE) }
      : [];
  });
}

export function clampConfidence(confidence: number): number {
  return Math.min(1, Math.max(0, confidence));
}

function fixedTruths({ when }: Testable, mail: RuleMail): (boolean | undefined)[] {
  return when.conditions.filter(({ type }) => type !== "ai").map((condition) => staticTruth(condition, mail));
}

function holds(text: string, words: string): boolean {
  return words !== "" && text.toLowerCase().includes(words.toLowerCase());
}
