/*
 * Turns the result of a run, or whatever it threw, into the one value that is reported and that
 * decides the exit status. A summary goes through endingOf and a thrown value through
 * failedEnding; both build failures with the same helper, which appends advice where it has some.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";
import { errorChain, type LlmFailure } from "@quorvane-ai/kiv-llm";
import { SessionPersistenceNotFoundError, type TurnEndReason } from "@quorvane-ai/kiv-session";
import type { RunSummary } from "./run-summary.ts";

/** How a run ended: with an answer, or with what kept it from one. */
export type Ending =
  | { readonly text: string; readonly reason: TurnEndReason }
  | { readonly error: { readonly message: string; readonly code: string } };

export function endingOf({ text, reason }: RunSummary): Ending {
  // The summary drops its reason at each turn start, so a turn without an end event arrives here.
  if (reason === undefined) {
    return { error: { message: "the run stopped within a turn; the lines above tell why", code: "TURN_UNFINISHED" } };
  }
  // A turn that ended in an error loses its partial text; other reasons, such as "aborted", keep
  // theirs.
  return reason.kind === "error" ? failure(reason.error) : { text, reason };
}

export function failedEnding(thrown: unknown): Ending {
  if (thrown instanceof SessionPersistenceNotFoundError && thrown.searchedIn !== undefined) {
    const advice = `sessions are looked for in ${thrown.searchedIn}, and each run prints its id as "kiv: session <id>"`;
    return { error: { message: `${thrown.message}; ${advice}`, code: thrown.code } };
  }
  return failure(thrown instanceof HarnessError ? thrown : { message: errorChain(thrown), code: "UNKNOWN" });
}

/**
 * An ending with a reason can still fall short: "max-tokens" has text, but doesn't count as
 * completed.
 */
export function isCompleted(ending: Ending): boolean {
  return "reason" in ending && ending.reason.kind === "completed";
}

function failure({ message, code, status }: Pick<LlmFailure, "message" | "code" | "status">): Ending {
  const advice = adviceOn(code, status);
  // With status 401, "denied" becomes "denied; check the API key".
  return { error: { message: advice === undefined ? message : `${message}; ${advice}`, code } };
}

/** What to do about failures that only say what they are. */
function adviceOn(code: string, status?: number): string | undefined {
  if (code === "SESSION_ALREADY_OWNED") return "wait until the run that has it is over";
  if (status === 401 || status === 403) return "check the API key";
  if (status === 404) return "check the name of the model and the address of the API";
  return undefined;
}
