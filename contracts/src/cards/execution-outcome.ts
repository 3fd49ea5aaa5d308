import type { ApprovalItem } from "../approval.ts";

/** Stands before the message of a step that has no working channel behind it. */
export const NOT_WIRED_ERROR_PREFIX = "[not_wired] ";

export type ExecutionOutcome =
  | { outcome: "verified" | "unverified" | "demo" }
  | { outcome: "not_done"; reason?: string; not_wired?: true };

/** What became of a card that was carried out, or failed to be. Nothing for one that a person sent by hand. */
export function executionOutcomeOf({
  state,
  apply,
}: Pick<ApprovalItem, "state" | "apply">): ExecutionOutcome | undefined {
  if (state === "applied") {
    if (apply?.outcome_ref?.type === "manual_send") return undefined;
    const readback = apply?.readback;
    return { outcome: readback === "verified" || readback === "demo" ? readback : "unverified" };
  }
  if (state !== "apply_failed") return undefined;
  const error = apply?.attempts.at(-1)?.error;
  const hasPrefix = error?.startsWith(NOT_WIRED_ERROR_PREFIX) === true;
  const reason = hasPrefix ? error.slice(NOT_WIRED_ERROR_PREFIX.length) : error;
  return {
    outcome: "not_done",
    ...(reason !== undefined && { reason }),
    ...((hasPrefix || apply?.not_wired === true) && { not_wired: true }),
  };
}
