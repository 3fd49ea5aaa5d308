/*
 * Runs a turn's steps one after another, between a start and an end event in the log. What a step
 * throws becomes the reason in the end event.
 */
import { abortedCancelCause } from "@quorvane-ai/kiv-agent";
import { LlmError, normalizeLlmFailure } from "@quorvane-ai/kiv-llm";
import type { TurnEndReason } from "@quorvane-ai/kiv-session";
import type { Turn } from "./running-turn.ts";
import { runStep, type StepPurpose } from "./step.ts";

/** Answers the input of one turn. However that goes, the log says how the turn ended. */
export async function runTurn(turn: Turn): Promise<void> {
  const { session } = turn.agent;
  session.append("turn/start", { turn: turn.number });
  let reason: TurnEndReason;
  try {
    reason = await runSteps(turn);
  } catch (error) {
    reason = reasonOf(error, turn);
  }
  session.append("turn/end", { turn: turn.number, reason });
}

async function runSteps(turn: Turn): Promise<TurnEndReason> {
  let purpose: StepPurpose = "input";
  for (let step = 1; ; step += 1) {
    const outcome: TurnEndReason | StepPurpose = await runStep(turn, step, purpose);
    // A string says what the next step is for; an object is the reason to stop.
    if (typeof outcome !== "string") return outcome;
    purpose = outcome;
  }
}

function reasonOf(error: unknown, turn: Turn): TurnEndReason {
  // Cancellation comes first: an error thrown once the turn is cancelled ends it as aborted,
  // without a call to turn.fail.
  const cause = abortedCancelCause(turn.signal);
  if (cause !== undefined) return { kind: "aborted", reason: cause };
  const failure = normalizeLlmFailure(error);
  turn.fail(error instanceof LlmError ? error : new LlmError(failure.message, failure.code, { cause: error }));
  return { kind: "error", error: failure };
}
