/*
 * Takes one run from its start to its result: it sets up the turn, sends the opening events,
 * awaits the work and turns a thrown error into an ending. Steering is then closed and the turn's
 * signal aborted before the ending is reported.
 */
import type { RunResult } from "@plenvaro/contracts/runs";
import { PRIOR_CARDS_NOTE, SELF_CHECK_STEP } from "../progress-steps.ts";
import { type Ending, endTurn, type Outcome } from "./ending.ts";
import { reportProgress, type RunArguments, startTurn, type Turn, type TurnOptions } from "./running-turn.ts";

/** Answers one run request by this work. However that goes, the events and the result say how it ended. */
export async function conductTurn(
  options: TurnOptions,
  run: RunArguments,
  work: (turn: Turn) => Promise<Outcome>,
): Promise<RunResult> {
  const startedAt = options.clock.now();
  const over = new AbortController();
  const turn = startTurn(options, { ...run, signal: AbortSignal.any([run.signal, over.signal]) });
  let ending: Ending;
  try {
    announce(turn);
    ending = await work(turn);
  } catch (error) {
    // The caller's signal decides, not the error: whatever is thrown once the caller has aborted
    // counts as cancelled.
    ending = run.signal.aborted ? { status: "cancelled" } : { status: "failed", error };
  }
  turn.steering?.close();
  over.abort();
  return endTurn(turn, ending, startedAt);
}

function announce(turn: Turn): void {
  const { hash, static_prefix_hash, total_tokens } = turn.prompt;
  turn.sink({ type: "prompt.assembled", hash, static_prefix_hash, total_tokens });
  turn.sink({ type: "turn.started", turn: 1 });
  if (turn.request.prior_cards) reportProgress(turn, SELF_CHECK_STEP, PRIOR_CARDS_NOTE);
}
