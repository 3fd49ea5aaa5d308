import { abortedCancelCause } from "@quorvane-ai/kiv-agent";
import { LlmError, normalizeLlmFailure } from "@quorvane-ai/kiv-llm";
import type { TurnEndReason } from "@quorvane-ai/kiv-session";
import type { Turn } from "./running-turn.ts";
import { runStep } from "./step.ts";

/** Answers the input of one turn. However that goes, the log says how the turn ended. */
export async function runTurn(turn: Turn): Promise<TurnEndReason> {
  const { session } = turn.agent;
  session.append("turn/start", { turn: turn.number });
  let reason: TurnEndReason;
  try {
    reason = await runSteps(turn);
  } catch (error) {
    reason = reasonOf(error, turn);
  }
  session.append("turn/end", { turn: turn.number, reason });
  return reason;
}

async function runSteps(turn: Turn): Promise<TurnEndReason> {
  for (let step = 1; ; step += 1) {
    const reason = await runStep(turn, step);
    if (reason !== undefined) return reason;
  }
}

function reasonOf(error: unknown, { signal, dispatch }: Turn): TurnEndReason {
  const cause = abortedCancelCause(signal);
  if (cause !== undefined) return { kind: "aborted", reason: cause };
  const failure = normalizeLlmFailure(error);
  const told = error instanceof LlmError ? error : new LlmError(failure.message, failure.code, { cause: error });
  dispatch.emit("agent/error", { error: told });
  return { kind: "error", error: failure };
}
