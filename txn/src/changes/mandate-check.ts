import type { ChangeInput, JsonValue, MandateCheck } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { reservationFor } from "./budget.ts";
import { recordOf } from "../cards/payload.ts";
import { COUNTED_STATUSES, cumulativePct, isMeasurable, pctOf } from "./price-change.ts";
import type { TxnRuntime } from "../runtime.ts";

/** The cap on what the changes of one target may add up to. It is tested again when a change is applied. */
export const CUMULATIVE_CAP = "max_cumulative_pct";

/** The cap on what the changes of one kind may cost in a day. It is tested again when an edit raises an amount. */
export const DAILY_SPEND_CAP = "max_daily_spend";

/**
 * Which limits of its mandate a change goes over. These are the limits that make sense for a change of any kind; caps
 * with other names belong to the features that declare them.
 */
export function checkMandate(runtime: TxnRuntime, input: ChangeInput, now: string): MandateCheck {
  const { caps, per_change_limits: limits = {}, window } = input.mandate;
  // A price change that can't be measured exceeds every limit.
  const pct = isMeasurable(input) ? pctOf(input) : Infinity;
  const measured: [name: string, cap: JsonValue | undefined, value: () => number][] = [
    ["max_change_pct", caps.max_change_pct, () => pct],
    [CUMULATIVE_CAP, caps[CUMULATIVE_CAP], () => cumulativePct(runtime, input, now) + pct],
    [DAILY_SPEND_CAP, caps[DAILY_SPEND_CAP], () => spendOfDay(runtime, input, now)],
    ["max_items", limits.max_items, () => itemCount(input.after)],
    ["max_count", window?.max_count, () => countSince(runtime, input, now, window?.days ?? 1) + 1],
  ];
  const caps_hit = measured
    .filter(([, cap, value]) => typeof cap === "number" && !(value() <= cap))
    .map(([name]) => name);
  if (limits.no_repeat_target_field && isRepeated(runtime, input)) caps_hit.push("no_repeat_target_field");
  return { within: caps_hit.length === 0, caps_hit };
}

function spendOfDay(runtime: TxnRuntime, input: ChangeInput, now: string): number {
  const reservation = reservationFor(runtime, input, now);
  return reservation ? runtime.store.heldAmount(reservation.counter) + reservation.amount : 0;
}

function itemCount(after: JsonValue): number {
  const items = Array.isArray(after) ? after : recordOf(after)?.items;
  return Array.isArray(items) ? items.length : 1;
}

function countSince({ store }: TxnRuntime, input: ChangeInput, now: string, days: number): number {
  const { workspace_id, assignment_id, kind } = input;
  const since = new Date(Date.parse(now) - days * DAY_MS).toISOString();
  return store.listChanges({ workspace_id, assignment_id, kind, status: COUNTED_STATUSES, since }).length;
}

function isRepeated({ store }: TxnRuntime, { workspace_id, target, kind, field }: ChangeInput): boolean {
  return store
    .listChanges({ workspace_id, target, kind, status: COUNTED_STATUSES })
    .some((change) => change.field === field);
}
