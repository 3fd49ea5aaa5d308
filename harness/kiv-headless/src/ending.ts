import { HarnessError } from "@quorvane-ai/kiv-error";
import { errorChain, type LlmFailure } from "@quorvane-ai/kiv-llm";
import type { TurnEndReason } from "@quorvane-ai/kiv-session";
import type { RunSummary } from "./run-summary.ts";

/** How a run ended: with an answer, or with what kept it from one. */
export type Ending =
  | { readonly text: string; readonly reason: TurnEndReason }
  | { readonly error: { readonly message: string; readonly code: string } };

export function endingOf({ text, reason }: RunSummary): Ending {
  if (reason === undefined) {
    return { error: { message: "the run stopped within a turn; the lines above tell why", code: "TURN_UNFINISHED" } };
  }
  if (reason.kind !== "error") return { text, reason };
  const { message, code } = reason.error;
  const advice = adviceOn(reason.error);
  return { error: { message: advice === undefined ? message : `${message}; ${advice}`, code } };
}

export function failedEnding(thrown: unknown): Ending {
  if (thrown instanceof HarnessError) return { error: { message: thrown.message, code: thrown.code } };
  return { error: { message: errorChain(thrown), code: "UNKNOWN" } };
}

export function isCompleted(ending: Ending): boolean {
  return "reason" in ending && ending.reason.kind === "completed";
}

/** What to do about a refusal of which the provider only says what it is. */
function adviceOn({ status }: LlmFailure): string | undefined {
  if (status === 401 || status === 403) return "check the API key";
  if (status === 404) return "check the name of the model and the address of the API";
  return undefined;
}
