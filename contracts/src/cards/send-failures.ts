import { isUnconfirmedWrite, rindleWriteGone, type RindleWriteFacts } from "../social/rindle-writes.ts";
import { recordOf, textOf } from "../text/lenient.ts";
import { RINDLE_UNCONFIRMED } from "./send-states.ts";

export interface SendFailure {
  /** It may be out already, so it must not be repeated blindly. */
  possibly_sent: boolean;
  /** There is no retry. */
  final: boolean;
  reason: string;
}

const ambiguous = (reason: string): SendFailure => ({ possibly_sent: true, final: false, reason });
const refused = (reason: string): SendFailure => ({ possibly_sent: false, final: true, reason });
const retryable = (reason: string): SendFailure => ({ possibly_sent: false, final: false, reason });

/** Nothing when the write is out, or waits for a person. */
export function rindleSendFailure(result: RindleWriteFacts): SendFailure | undefined {
  const state = textOf(recordOf(result).state);
  if (isUnconfirmedWrite(result)) return ambiguous(RINDLE_UNCONFIRMED);
  if (state === "sent" || state === "filled" || state === "needs_human") return undefined;
  if (rindleWriteGone(result)) return refused("target_gone");
  return state === "blocked" ? refused("platform_blocked") : retryable(`rindle_${state}`);
}

/** `status`: the HTTP status of the platform's answer, when there was one. */
export function socialApiSendFailure(reason: string, status?: number): SendFailure {
  if (reason === "rate_limited" || reason === "quota_exhausted") return retryable(reason);
  if (reason !== "upstream_error") return refused(textOf(reason));
  const wasRefused = typeof status === "number" && status >= 400 && status < 500;
  return wasRefused ? refused(`upstream_${status}`) : ambiguous("upstream_ambiguous");
}
