/*
 * Turns a sentence from a person into a rule draft. The model is asked first, with the brand's
 * positions, labels and sinks and, for an edit, the current rule; if its answer doesn't hold up, a
 * parser reads the sentence directly.
 */
import {
  MESSAGE_KINDS,
  sanitizeRuleDraft,
  type MessageRule,
  type RuleContext,
  type RuleDraft,
} from "@plenvaro/channels/messages";
import type { InboxModel } from "../inbox-model.ts";
import { parseObject, promptOf } from "../sorting/prompts.ts";
import { parseRuleSentence } from "./sentence-parser.ts";

/**
 * The condition and action shapes described here must match what sanitizeRuleDraft accepts, since
 * a draft it refuses is dropped.
 */
export const RULE_PROPOSE_SYSTEM = [
  "把用户的一句话（text）转成一条收件箱规则。给了 current，就是在它的基础上改。只输出一个 JSON 对象：",
  '{"name": "≤40 字", "scope": {"kind": "brand 或 personal"}, "when": {"match": "all 或 any", "conditions": [], "except": ["除外的发件人"]}, "actions": []}',
  '条件写成 {"type", "value"}：from（地址，或 @ 加域名）、to_account（我们的邮箱）、subject_has、body_has、',
  `kind（${MESSAGE_KINDS.join("、")}）、source（email 或 chat）、has_attachment（true 或 false）、ai（一句描述）。`,
  "能写死的条件就写死，写不死的才用 ai。",
  '动作：{"type": "hand_to", "position_id"}（取自 positions）、{"type": "notice"}（只是通知）、{"type": "digest"}（进每日简报）、',
  '{"type": "label", "label"}（labels 里的 id，或一个新名字）、{"type": "record", "sink_name"}、{"type": "notify"}、{"type": "draft", "instruction"}（起草回复，等人批）。',
  "hand_to 和 notice 最多一个。没有直接发信或转发的动作；用户没说的条件和动作不要加。",
].join("\n");

/** Nothing when the sentence names no condition or no action. */
export async function proposeRule(
  model: InboxModel,
  text: string,
  context: RuleContext,
  editing?: MessageRule,
): Promise<RuleDraft | undefined> {
  // What is the same in a brand comes first, where the provider's cache can keep it.
  const request = {
    positions: context.positions?.map(({ id, name_zh }) => ({ id, name_zh })),
    labels: context.labels,
    sinks: context.sinks,
    current: editing && { name: editing.name, when: editing.when, actions: editing.actions },
    text,
  };
  const reply = await model.ask("message_rule_propose", promptOf(RULE_PROPOSE_SYSTEM, request));
  // A missing reply is parsed as empty text, so it takes the same path as an unusable one. The
  // fallback gets only the sentence and the context, not the rule being edited.
  return sanitizeRuleDraft(parseObject(reply ?? ""), text, context) ?? parseRuleSentence(text, context);
}
