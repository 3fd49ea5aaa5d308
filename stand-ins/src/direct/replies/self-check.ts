import {
  cutCharacters,
  cutText,
  isReadOnlyToolName,
  retractCardClaims,
  SAY_DO_RETRACTION,
  sayDoMismatches,
  type ToolCallFacts,
} from "@plenvaro/contracts/text";
import { PROPOSE_MESSAGE_RULE_TOOL } from "../catalogue/tool-names.ts";
import { RULE_MARK, type SelfCheckOutcome } from "../progress-steps.ts";
import { retractRulePromises, RULE_RETRACTION, rulePromiseIn, statesStandingRule } from "./rule-promises.ts";
import { endsByAsking } from "./unfinished.ts";

/** What a run really did. */
export interface RunFacts {
  /** Present when the run could have proposed a message rule. */
  rule?: { offered: true; userSaid?: string | undefined } | undefined;
  cards: boolean;
  calls: readonly ToolCallFacts[];
}

export interface SelfCheckHit {
  kind: "card" | "rule";
  said: string;
}

/** The facts at the time of the nudge. `calls` is their number. */
export interface FactsBefore {
  cards: boolean;
  calls: number;
}

export interface Settlement {
  outcome: SelfCheckOutcome;
  reply: string;
  retraction?: string;
}

/** The first thing that a reply says was done, or will be, and that the run didn't do. */
export function selfCheckHit(reply: string, facts: RunFacts, afterNudge = false): SelfCheckHit | undefined {
  const card = sayDoMismatches({ reply, ...facts }).find(({ claim }) => claim === "card");
  if (card) return { kind: "card", said: card.said };
  const rule = ruleHandoffMismatch(reply, facts, afterNudge);
  return rule && { kind: "rule", said: RULE_MARK + rule.said };
}

export function ruleHandoffMismatch(reply: string, facts: RunFacts, afterNudge = false): { said: string } | undefined {
  const proposed = facts.calls.some(({ tool, status }) => status === "ok" && tool.endsWith(PROPOSE_MESSAGE_RULE_TOOL));
  if (!facts.rule || reply.trim() === "" || facts.cards || proposed) return undefined;
  const promise = rulePromiseIn(reply);
  if (promise !== undefined) return { said: promise };
  const { userSaid = "" } = facts.rule;
  if (afterNudge || !statesStandingRule(userSaid) || endsByAsking(reply)) return undefined;
  return { said: cutCharacters(userSaid.trim(), 10) };
}

export function selfCheckNudge({ kind, said }: SelfCheckHit): string {
  const fault =
    kind === "card"
      ? `你的回话说「${said}」，但这一轮没有出任何卡。要出卡，现在就调用对应的工具；不出，就照实说。`
      : `用户在定一类来信的规矩，但这一轮没交给消息规则，只在嘴上答应不会生效。现在调用 ${PROPOSE_MESSAGE_RULE_TOOL}；办不了，就照实说。`;
  return `say_do_check：${fault}刚才那段回话人还没看到，之后请把完整的回话重写一遍。`;
}

/** After the one nudge: a claim that is still there is withdrawn for the model. */
export function settleSayDo({
  reply,
  facts,
  before,
}: {
  reply: string;
  facts: RunFacts;
  before: FactsBefore;
}): Settlement {
  const kind = selfCheckHit(reply, facts, true)?.kind;
  if (kind === "rule") return { outcome: "rewritten", reply: retractRulePromises(reply), retraction: RULE_RETRACTION };
  if (kind === "card") return { outcome: "rewritten", reply: retractCardClaims(reply), retraction: SAY_DO_RETRACTION };
  const acted =
    (facts.cards && !before.cards) ||
    facts.calls.slice(before.calls).some(({ tool, status }) => status === "ok" && !isReadOnlyToolName(tool));
  return { outcome: acted ? "recovered" : "retracted", reply };
}

/** The note by which the run recorder learns of a self-check. */
export function selfCheckNote(outcome: SelfCheckOutcome, { said }: SelfCheckHit): string {
  return `${outcome}|${cutText(said, 16)}`;
}
