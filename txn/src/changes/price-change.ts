import type { ChangeRecord, ChangeStatus } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { recordOf } from "../cards/payload.ts";
import type { TxnRuntime } from "../runtime.ts";

/** Changes that have moved their target, or are about to. */
export const COUNTED_STATUSES: readonly ChangeStatus[] = [
  "approved",
  "auto_approved",
  "applying",
  "applied",
  "unknown",
];

/** By how many percent a change moves a price. Nothing for a change that moves none. */
export function pctOf({ before, after }: Pick<ChangeRecord, "before" | "after">): number {
  const [from, to] = [recordOf(before)?.price, recordOf(after)?.price];
  if (typeof from !== "number" || typeof to !== "number" || from === 0) return 0;
  return (Math.abs(to - from) * 100) / Math.abs(from);
}

/** Whether a percentage can say how far the price moves. It can't from 0, or for a price that is no number. */
export function isMeasurable({ before, after }: Pick<ChangeRecord, "before" | "after">): boolean {
  const [from, to] = [recordOf(before)?.price, recordOf(after)?.price];
  return to === undefined || from === to || (typeof from === "number" && typeof to === "number" && from !== 0);
}

/** By how many percent the changes of one target and kind have moved it lately. */
export function cumulativePct(
  { store, policy }: TxnRuntime,
  { workspace_id, target, kind }: Pick<ChangeRecord, "workspace_id" | "target" | "kind">,
  now: string,
  except?: string,
): number {
  const since = new Date(Date.parse(now) - policy.cumulative_window_days * DAY_MS).toISOString();
  return store
    .listChanges({ workspace_id, target, kind, status: COUNTED_STATUSES, since })
    .filter(({ id }) => id !== except)
    .reduce((sum, change) => sum + pctOf(change), 0);
}
