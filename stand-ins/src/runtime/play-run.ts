/*
 * Plays one run of the stub inside the direct runner's `conductTurn`. `play` builds on a fresh
 * `StubRun`, lets the branch for the request act on it, and then reads off what the branch left
 * there: draft, order, refund and spent budget. That state decides whether the run completes with
 * the branch's text or ends as `budget_exhausted` with a fallback.
 */
import type { RunResult } from "@plenvaro/contracts/runs";
import { GatewayError } from "@plenvaro/model-gateway/errors";
import { conductTurn } from "../direct/loop/conduct-turn.ts";
import type { Outcome } from "../direct/loop/ending.ts";
import { answer } from "../direct/loop/reply.ts";
import { readToolsOf, reportProgress, type RunArguments, type Turn } from "../direct/loop/running-turn.ts";
import { WRAP_UP_STEP } from "../direct/progress-steps.ts";
import { CHARS_PER_TOKEN } from "../direct/prompt/history.ts";
import { wrapUpFallback } from "../direct/replies/wrap-up.ts";
import { describeRun } from "./describe-run.ts";
import { branchFor } from "./branches.ts";
import type { StubRun } from "./stub-run.ts";
import type { StubRuntimeOptions } from "./stub-runtime.ts";

export function playRun(options: StubRuntimeOptions, run: RunArguments): Promise<RunResult> {
  return conductTurn(options, run, (turn) => play({ options, turn, body: "", askedBoundaries: [] }));
}

async function play(run: StubRun): Promise<Outcome> {
  const { turn, options } = run;
  // Checked before the branch is chosen, so a halted run calls no tool.
  if (options.halted()) throw new GatewayError("halted", "model calls halted", { by: "halt", scope: "model" });
  turn.usage.input_tokens = turn.prompt.total_tokens;
  const text = await branchFor(turn.request)(run);
  // Tokens are estimated from the draft's length, rounded up. The seed adds 0 to 6 for a whole
  // number from 0 up, for example 2 for seed 9, so seeds can be told apart in the usage.
  turn.usage.output_tokens = Math.ceil(run.body.length / CHARS_PER_TOKEN) + ((options.seed ?? 0) % 7);
  const summary = describeRun(run);
  if (!run.exhausted) {
    answer(turn, text);
    return { status: "completed", summary };
  }
  // An answer that was cut short would tell of a failure that was none.
  wrapUp(turn, run.exhausted);
  return { status: "budget_exhausted", summary };
}

function wrapUp(turn: Turn, which: NonNullable<StubRun["exhausted"]>): void {
  turn.sink({ type: "budget.exhausted", which });
  // The event above goes out in any case, but a request that expects no answer gets no text.
  if (!turn.request.expectations.outputs.includes("answer")) return;
  reportProgress(turn, WRAP_UP_STEP, which);
  answer(turn, wrapUpFallback({ which, readTools: readToolsOf(turn) }));
}
