import { HarnessError } from "@quorvane-ai/kiv-error";

/** Why a signal fired whose time had run out. The code tells which limit it was. */
export class TimeoutReason extends HarnessError {
  constructor(code: string, ms: number) {
    super(`timed out after ${ms} ms`, code);
  }
}

/** The reason when the signal was fired by the limit with this code, and nothing when anything else fired it. */
export function timeoutOf(signal: AbortSignal, code: string): TimeoutReason | undefined {
  const reason: unknown = signal.reason;
  return reason instanceof TimeoutReason && reason.code === code ? reason : undefined;
}
