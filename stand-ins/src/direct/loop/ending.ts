/*
 * Closes a run by working out its usage and summary, sending the last events and returning a
 * result that agrees with them. In each ending the turn's event goes out before the run's. Errors
 * are reduced to a code and a message, and the code alone decides whether the run is marked
 * retryable.
 */
import type { RunResult, RunUsage } from "@plenvaro/contracts/runs";
import { sourceSwitchReasonOf } from "@plenvaro/model-gateway";
import { CONTENT_REFUSED, GatewayError, ProviderError } from "@plenvaro/model-gateway/errors";
import { messageOf } from "@quorvane-ai/kiv-error";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { replyHeadline } from "../replies/plain-words.ts";
import type { Turn } from "./running-turn.ts";

const RETRYABLE = new Set(["provider_unavailable", "rate_limited", "out_of_quota"]);

/** Without a summary of its own, a run is summed up by its last answer. */
export type Outcome = { status: "completed" | "budget_exhausted"; summary?: string };
export type Ending = Outcome | { status: "cancelled" } | { status: "failed"; error: unknown };

/** Sends the last events of a run, and gives its result. */
export function endTurn(turn: Turn, ending: Ending, startedAt: string): RunResult {
  const { request, outputs, sink } = turn;
  const usage = usageOf(turn, startedAt);
  // An empty summary counts as none, so the last answer is used instead.
  const summary = ("summary" in ending && ending.summary) || summaryOf(turn);
  const result = { request_id: request.id, status: ending.status, summary, outputs, usage };
  if (ending.status === "failed") {
    // The details are split off here: they go into the returned result but not into the run.failed
    // event.
    const { details, ...error } = errorOf(ending.error);
    sink({ type: "turn.ended", turn: 1, reason: "error" });
    sink({ type: "run.failed", error });
    return { ...result, error: { ...error, ...(details && { details }) } };
  }
  if (ending.status === "cancelled") {
    sink({ type: "turn.ended", turn: 1, reason: "aborted" });
    sink({ type: "run.cancelled" });
    return result;
  }
  // A run that exhausted its budget also ends here, with the same events as a completed one; the
  // status in the result tells them apart.
  sink({ type: "turn.ended", turn: 1, reason: "completed" });
  sink({ type: "run.completed", usage, outputs, summary });
  return result;
}

function usageOf({ usage, calls, clock }: Turn, startedAt: string): RunUsage {
  const { input_tokens, output_tokens, cached_tokens, cost_base } = usage;
  // A clock that was set back during the run would give a negative time, hence the floor of 0.
  const seconds = Math.max(0, (Date.parse(clock.now()) - Date.parse(startedAt)) / 1000);
  return { input_tokens, output_tokens, cached_tokens, tool_calls: calls.length, seconds, cost_base };
}

function summaryOf({ outputs, request, madeCard }: Turn): string {
  const reply = outputs.findLast((output) => output.kind === "answer")?.text;
  return replyHeadline(reply, request.tools.allow) ?? (madeCard ? "出了卡" : "");
}

function errorOf(error: unknown): NonNullable<RunResult["error"]> {
  const code = codeOf(error);
  const details = error instanceof GatewayError ? error.details : undefined;
  return { code, message: messageOf(error), retryable: RETRYABLE.has(code), details };
}

/** The gateway calls a source unavailable also when it rejects its key or has no balance, which no waiting mends. */
function codeOf(error: unknown): string {
  // Provider errors are settled first: apart from refused content they share one code, which is
  // not in the retryable set.
  if (error instanceof ProviderError) return error.code === CONTENT_REFUSED ? error.code : "provider_error";
  const code = isRecord(error) && typeof error.code === "string" ? error.code : "internal";
  // Only an unavailable source is asked for its reason. A rejected key then gets a code of its
  // own, outside the retryable set.
  const reason = code === "provider_unavailable" ? sourceSwitchReasonOf(error) : undefined;
  if (reason === "auth") return "key_rejected";
  return reason === "quota" ? "out_of_quota" : code;
}
