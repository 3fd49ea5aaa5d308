import type { ToolSpec } from "@plenvaro/model-gateway";
import { finalizeRepeatHalt, type Halt, repeatHaltPrompt } from "../guards/repeat-failure.ts";
import { REPEAT_HALT_STEP, WRAP_UP_STEP } from "../progress-steps.ts";
import type { ToolChoiceGateway } from "../prompt/tool-choice.ts";
import { type BudgetKind, CONTINUE_TAG, wrapUpFallback, wrapUpPrompt, wrapUpUsable } from "../replies/wrap-up.ts";
import { askForText } from "./model-step.ts";
import { answer } from "./reply.ts";
import { readToolsOf, reportProgress, tellModel, type Turn } from "./running-turn.ts";

/** A run that is out of budget still says what it has found, and how to go on. */
export async function wrapUpBudget(
  turn: Turn,
  gateway: ToolChoiceGateway,
  which: BudgetKind,
): Promise<"budget_exhausted"> {
  turn.sink({ type: "budget.exhausted", which });
  if (!turn.request.expectations.outputs.includes("answer")) return "budget_exhausted";
  reportProgress(turn, WRAP_UP_STEP, which);
  // The tools stay on offer, since they are part of the cached prefix and this is the run's longest prompt.
  const text = await lastWords(turn, gateway, wrapUpPrompt(which), turn.prompt.tools);
  const reply = wrapUpUsable(text)
    ? `${text.replace(CONTINUE_TAG, "").trim()}\n${CONTINUE_TAG}`
    : wrapUpFallback({ which, readTools: readToolsOf(turn), said: turn.said });
  answer(turn, reply);
  return "budget_exhausted";
}

/** A run whose tool keeps failing says where it is stuck. */
export async function wrapUpHalt(turn: Turn, gateway: ToolChoiceGateway, halt: Halt): Promise<"completed"> {
  reportProgress(turn, REPEAT_HALT_STEP, halt.tool);
  const text = await lastWords(turn, gateway, repeatHaltPrompt(halt), []);
  answer(turn, finalizeRepeatHalt(text, halt, readToolsOf(turn)));
  return "completed";
}

async function lastWords(turn: Turn, gateway: ToolChoiceGateway, prompt: string, tools: ToolSpec[]): Promise<string> {
  turn.steering?.close();
  tellModel(turn, prompt);
  try {
    return await askForText(turn, gateway, tools);
  } catch {
    turn.signal.throwIfAborted();
    // The gateway has logged the failure. The person gets the words that need no model.
    return "";
  }
}
