/*
 * Decides whether a tool call is held back because the person's words never touched its topic, and
 * builds the blocked result for that case. Rules are looked up by tool name, and a tool without
 * one passes. Both intentVerdict and needsFacts search the texts from askingTextsOf, so needsFacts
 * can tell beforehand whether the facts map would matter. A fact that is missing from the map
 * counts as not true.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { ToolResult } from "@plenvaro/contracts/runs";
import { cutCharacters } from "@plenvaro/contracts/text";
import { ACK_MAX_CHARS, RULE_BY_TOOL, type IntentRule } from "../words/intent-rules.ts";
import { isContinuationTurn, previousHumanTurns, turnTextOf, type Conversation } from "./turns.ts";

export type IntentVerdict = { gated: false } | { gated: true; rule: IntentRule; said: string };

/** Whether a tool is held back because nobody asked for its topic. */
export function intentVerdict(
  conversation: Conversation,
  tool: string,
  input: JsonObject,
  facts: ReadonlyMap<string, boolean> = new Map(),
): IntentVerdict {
  const rule = RULE_BY_TOOL.get(tool);
  const said = conversation.turns.at(-1)?.text.trim();
  if (!rule || rule.when?.(input) === false || !said) return { gated: false };
  const { words, progress } = rule;
  const asks = (text: string): boolean =>
    words.test(text) || (progress !== undefined && facts.get(progress.fact) === true && progress.words.test(text));
  // When the last turn is an agent's or an inbound one, askingTextsOf is empty, so nothing asks
  // and a tool with an applicable rule is gated.
  return askingTextsOf(conversation).some(asks) ? { gated: false } : { gated: true, rule, said };
}

/** Whether the rule's fact could change the verdict, and so has to be worked out. */
export function needsFacts(conversation: Conversation, tool: string): boolean {
  const progress = RULE_BY_TOOL.get(tool)?.progress;
  return progress !== undefined && askingTextsOf(conversation).some((text) => progress.words.test(text));
}

export function heldExecution({ tool, topic }: IntentRule): ToolResult {
  return {
    status: "blocked",
    reason: `not_asked：用户这一轮没提到${topic}，所以没有执行 ${tool}（什么都没写、没出卡）。`,
    next: `先把已经做好的事交给用户，再用一句话问他要不要${topic}相关的这一步；他说要了再调 ${tool}。不要换别的工具绕过去，也不要说已经做了；这一步没有出过卡，也没有别的卡在等批——别说「等某张卡获批」。`,
  };
}

/** This turn, and the earlier ones that it only acknowledges or continues. */
function askingTextsOf(conversation: Conversation): string[] {
  const said = turnTextOf(conversation);
  if (said === undefined) return [];
  if (isContinuationTurn(conversation)) return [said, ...previousHumanTurns(conversation)];
  // Length alone decides: a text that the cut leaves unchanged counts as an acknowledgement,
  // whatever it says, and brings in one earlier turn.
  const isAcknowledgement = cutCharacters(said, ACK_MAX_CHARS) === said;
  return isAcknowledgement ? [said, ...previousHumanTurns(conversation, 1)] : [said];
}
