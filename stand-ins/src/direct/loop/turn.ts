/*
 * Drives a turn as a loop of model steps until a reply stands as the answer or a limit ends it.
 * Tool calls and nudges add messages to the shared turn and lead to another round, in which the
 * model reads them. Limits are checked at the head of each round, so they also apply after tool
 * calls and nudges.
 */
import type { RunResult } from "@plenvaro/contracts/runs";
import type { Gateway } from "@plenvaro/model-gateway";
import type { DirectRuntimeOptions } from "../direct-runtime.ts";
import { groundingInputFor } from "../orders/default-inputs.ts";
import { STEER_STEP } from "../progress-steps.ts";
import { withToolChoice } from "../prompt/tool-choice.ts";
import { spentBudget } from "./budget.ts";
import { conductTurn } from "./conduct-turn.ts";
import type { Outcome } from "./ending.ts";
import { wrapUpBudget, wrapUpHalt } from "./last-words.ts";
import { takeStep } from "./model-step.ts";
import { answer, nudgeFor } from "./reply.ts";
import { reportProgress, type RunArguments, tellModel, type Turn } from "./running-turn.ts";
import { runToolCalls } from "./tool-calls.ts";

/** Answers one run request with the model's help. */
export function runTurn(options: DirectRuntimeOptions, run: RunArguments): Promise<RunResult> {
  return conductTurn(options, run, async (turn) => ({ status: await runSteps(turn, await options.gateway()) }));
}

async function runSteps(turn: Turn, model: Pick<Gateway, "complete">): Promise<Outcome["status"]> {
  const gateway = withToolChoice(model, groundingInputFor);
  for (;;) {
    // The halt goes before the budget, so a turn that meets both is wrapped up as halted. Both go
    // before the steering, so a turn that ends here doesn't take the waiting lines first.
    const halt = turn.guards.repeatFailure.halted();
    if (halt) return wrapUpHalt(turn, gateway, halt);
    const spent = spentBudget(turn);
    if (spent) return wrapUpBudget(turn, gateway, spent);

    takeSteering(turn);
    const { text, calls } = await takeStep(turn, gateway);
    if (calls.length > 0) {
      await runToolCalls(turn, calls);
      continue;
    }
    const nudge = nudgeFor(turn, text);
    if (nudge !== undefined) {
      tellModel(turn, nudge);
      continue;
    }
    answer(turn, text);
    // What was said while the model wrote this answer gets one of its own, in the next run if this one is spent.
    if (!turn.steering?.pending() || spentBudget(turn)) return "completed";
  }
}

function takeSteering(turn: Turn): void {
  // Throwing before take means that a stopped run doesn't use up lines which it will not answer.
  turn.signal.throwIfAborted();
  const lines = turn.steering?.take() ?? [];
  if (lines.length === 0) return;
  for (const line of lines) tellModel(turn, line);
  // New words from the person can make an earlier call worth repeating. The reset must stay behind
  // the check for empty lines, or each round would forget the repeats of the one before.
  turn.guards.repeatCall.reset();
  reportProgress(turn, STEER_STEP, lines.length);
}
