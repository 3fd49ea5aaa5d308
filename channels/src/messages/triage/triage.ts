import type { TriageVerdict } from "../message.ts";
import { needsAi, ruleHitsOf } from "../rules/evaluation.ts";
import { firedRules, resolveRuleActions } from "../rules/resolution.ts";
import { activeRules } from "../rules/rule.ts";
import { matchSenderRule } from "../rules/senders.ts";
import type { TriageContext, TriageInput } from "./input.ts";
import { modelVerdict, type TriageModel } from "./model-verdict.ts";
import { automaticReplyVerdict, ruleOnlyVerdict, senderRuleVerdict } from "./rule-verdicts.ts";

/**
 * Sorts one mail with at most one call of the model, and none where rules decide. The verdict names the message rules
 * that hit; carrying out their actions (`actionsOfVerdict`) is the caller's work.
 */
export async function triageMessage(
  input: TriageInput,
  context: TriageContext,
  model?: TriageModel,
): Promise<TriageVerdict> {
  const rules = activeRules(context.messageRules ?? []);
  const pending = rules.filter((rule) => needsAi(rule, input));
  const ai = new Map<string, number>();
  const verdict = verdictByRules(input, context) ?? (await modelVerdict(input, context, model, pending, ai));
  // Only now can conditions on the kind be told.
  const rule_hits = ruleHitsOf(rules, { ...input, kind: verdict.kind }, ai);
  return rule_hits.length > 0 ? { ...verdict, rule_hits } : verdict;
}

function verdictByRules(input: TriageInput, context: TriageContext): TriageVerdict | undefined {
  const { messageRules = [], senderRules = [] } = context;
  // First, or a taught sender's out-of-office reply would be given to a desk.
  const automatic = automaticReplyVerdict(input, context);
  if (automatic) return automatic;
  const taught = matchSenderRule(senderRules, input.from_email);
  if (taught) return senderRuleVerdict(input, context, taught);
  const { destination } = resolveRuleActions(firedRules(ruleHitsOf(messageRules, input), messageRules));
  return destination && ruleOnlyVerdict(input, context);
}
