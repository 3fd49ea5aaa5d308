/*
 * Turns a standing instruction about mail into a proposed rule and words what the proposal would
 * do. The plan is one line of the message, picked before any call; the tool gets that line alone,
 * and its loosely typed data is read field by field into the answer, with a clause left out where
 * its value is missing.
 */
import { numberOf, recordOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import type { RunRequest } from "@plenvaro/contracts/runs";
import { cutCharacters } from "@plenvaro/contracts/text";
import { PROPOSE_MESSAGE_RULE_TOOL } from "../../direct/catalogue/tool-names.ts";
import { statesStandingRule } from "../../direct/replies/rule-promises.ts";
import { branch } from "../branch.ts";
import { type Answer, callTool, mayCall, stuckAt } from "../stub-run.ts";

const LONGEST_RULE = 1000;
const MOST_SAMPLES = 3;

/** A person says how mail of some kind is to be treated from now on. */
export const messageRule = branch(messageRuleBranch, async (run, instruction) =>
  renderMessageRuleAnswer(await callTool(run, PROPOSE_MESSAGE_RULE_TOOL, { instruction })),
);

function messageRuleBranch(request: RunRequest, text: string): string | undefined {
  // A text that holds a web address doesn't fit here and is left to the branches tried after this
  // one.
  if (!mayCall(request, PROPOSE_MESSAGE_RULE_TOOL) || /https?:\/\//i.test(text)) return undefined;
  const line = text
    .split("\n")
    .map((one) => one.trim())
    .findLast(statesStandingRule);
  return line && cutCharacters(line, LONGEST_RULE);
}

function renderMessageRuleAnswer({ data, failed }: Answer): string {
  if (failed !== undefined) return stuckAt(failed);
  const rule = recordOf(data);
  if (rule.ok === false) return textOf(rule.message) || "没转成规则。";
  // A missing count of changes reads as 0 and drops its clause. Missing credits stay undefined
  // instead, so that a stated 0 is still reported.
  const [changed = 0, credits] = [numberOf(rule.changed), numberOf(rule.credits)];
  const sample = textsOf(rule.sample).slice(0, MOST_SAMPLES);
  return [
    `「${textOf(rule.name) || "消息规则"}」：${textOf(rule.plain)}`,
    `过去 30 天会命中 ${numberOf(rule.matched) ?? 0} 封${changed > 0 ? `，其中 ${changed} 封会改掉去向` : ""}。`,
    ...(sample.length > 0 ? [`比如：${sample.join("；")}`] : []),
    ...(rule.ai_skipped === true ? ["有一部分要 AI 判断，现在没接模型，只按写死的条件试了。"] : []),
    ...(credits === undefined ? [] : [`这次试跑用了约 ${credits} 积分。`]),
    rule.card === false
      ? "（卡没出成，再说一次试试）"
      : `确认卡已经发到卡片流，点「${rule.editing === true ? "修改" : "建"}」才生效。`,
  ].join("\n");
}
