import { GatewayError } from "@plenvaro/model-gateway/errors";
import { PROPOSE_MESSAGE_RULE_TOOL } from "../catalogue/tool-names.ts";
import { SELF_CHECK_STEP } from "../progress-steps.ts";
import { type RunFacts, selfCheckHit, selfCheckNote, selfCheckNudge, settleSayDo } from "../replies/self-check.ts";
import { looksUnfinished } from "../replies/unfinished.ts";
import { spentBudget } from "./budget.ts";
import { reportProgress, type Turn } from "./running-turn.ts";

const FINISH_NUDGE =
  "unfinished_reply：你还没有给出结果。要查要做就现在调用工具；已经做完，就把结果完整地写出来。不要只说接下来要做什么。";

/** What the model is told when its reply can't be shown as it is. Each of the two nudges is given once. */
export function nudgeFor(turn: Turn, reply: string): string | undefined {
  if (spentBudget(turn)) return undefined;
  const facts = factsOf(turn);
  const hit = turn.nudge ? undefined : selfCheckHit(reply, facts);
  if (hit) {
    turn.nudge = { hit, before: { cards: facts.cards, calls: facts.calls.length } };
    return selfCheckNudge(hit);
  }
  const cardSaysIt = turn.madeCard && reply.trim() === "";
  if (turn.urgedToFinish || cardSaysIt || !looksUnfinished(reply)) return undefined;
  turn.urgedToFinish = true;
  return FINISH_NUDGE;
}

/** Gives the person a reply, without what it claims falsely. Silence is an answer only beside a card or an earlier one. */
export function answer(turn: Turn, reply: string): void {
  const text = settled(turn, reply).trim();
  if (text !== "") {
    turn.outputs.push({ kind: "answer", text });
    turn.sink({ type: "text.delta", text });
  } else if (!turn.madeCard && turn.outputs.length === 0) {
    throw new GatewayError("provider_error", "模型没有给出回答。请再试一次，或换一个模型。");
  }
}

/** A claim that comes when no nudge is left, as in a wrap-up, is withdrawn at once. */
function settled(turn: Turn, reply: string): string {
  const facts = factsOf(turn);
  const nudge = typeof turn.nudge === "object" ? turn.nudge : undefined;
  const hit = nudge?.hit ?? selfCheckHit(reply, facts, true);
  if (!hit) return reply;
  const before = nudge?.before ?? { cards: facts.cards, calls: facts.calls.length };
  const settlement = settleSayDo({ reply, facts, before });
  turn.nudge = "settled";
  reportProgress(turn, SELF_CHECK_STEP, selfCheckNote(settlement.outcome, hit));
  return settlement.reply;
}

function factsOf({ request, calls, madeCard }: Turn): RunFacts {
  const brief = request.turns.at(-1);
  const offered = request.tools.allow.some((tool) => tool.endsWith(PROPOSE_MESSAGE_RULE_TOOL));
  return {
    rule: offered ? { offered, userSaid: brief?.by === "person" ? brief.text : undefined } : undefined,
    cards: madeCard || request.prior_cards === true,
    calls,
  };
}
