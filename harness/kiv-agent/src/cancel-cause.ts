import type { CancelCause } from "@quorvane-ai/kiv-session";

/** Why an agent's activity was cancelled. Nothing as long as it wasn't. */
export function abortedCancelCause(signal: AbortSignal): CancelCause | undefined {
  if (!signal.aborted) return undefined;
  const cause = signal.reason as CancelCause;
  return cause.kind === "hook" ? { kind: "hook", reason: cause.reason } : { kind: cause.kind };
}
