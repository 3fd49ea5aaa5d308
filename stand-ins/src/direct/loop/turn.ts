import type { RunResult } from "@plenvaro/contracts/runs";
import type { DirectRuntimeOptions } from "../direct-runtime.ts";
import { groundingInputFor } from "../orders/default-inputs.ts";
import { PRIOR_CARDS_NOTE, SELF_CHECK_STEP, STEER_STEP } from "../progress-steps.ts";
import { withToolChoice } from "../prompt/tool-choice.ts";
import { spentBudget } from "./budget.ts";
import { type Ending, endTurn } from "./ending.ts";
import { wrapUpBudget, wrapUpHalt } from "./last-words.ts";
import { takeStep } from "./model-step.ts";
import { answer, nudgeFor } from "./reply.ts";
import { reportProgress, type RunArguments, startTurn, tellModel, type Turn } from "./running-turn.ts";
import { runToolCalls } from "./tool-calls.ts";

/** Answers one run request. However that goes, the events and the result say how it ended. */
export async function runTurn(options: DirectRuntimeOptions, run: RunArguments): Promise<RunResult> {
  const startedAt = options.clock.now();
  const over = new AbortController();
  const turn = startTurn(options, { ...run, signal: AbortSignal.any([run.signal, over.signal]) });
  let ending: Ending;
  try {
    announce(turn);
    ending = { status: await runSteps(turn) };
  } catch (error) {
    ending = run.signal.aborted ? { status: "cancelled" } : { status: "failed", error };
  }
  turn.steering?.close();
  over.abort();
  return endTurn(turn, ending, startedAt);
}

async function runSteps(turn: Turn): Promise<"completed" | "budget_exhausted"> {
  const gateway = withToolChoice(await turn.gateway(), groundingInputFor);
  for (;;) {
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

function announce(turn: Turn): void {
  const { hash, static_prefix_hash, total_tokens } = turn.prompt;
  turn.sink({ type: "prompt.assembled", hash, static_prefix_hash, total_tokens });
  turn.sink({ type: "turn.started", turn: 1 });
  if (turn.request.prior_cards) reportProgress(turn, SELF_CHECK_STEP, PRIOR_CARDS_NOTE);
}

function takeSteering(turn: Turn): void {
  turn.signal.throwIfAborted();
  const lines = turn.steering?.take() ?? [];
  if (lines.length === 0) return;
  for (const line of lines) tellModel(turn, line);
  turn.guards.repeatCall.reset();
  reportProgress(turn, STEER_STEP, lines.length);
}
