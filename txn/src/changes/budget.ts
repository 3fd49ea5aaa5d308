import type { ChangeReservation, ChangeRecord } from "@plenvaro/contracts";
import type { TxnRuntime } from "../runtime.ts";

type SpendingChange = Pick<ChangeRecord, "workspace_id" | "kind" | "money">;

/** The budget that a change draws on. Nothing for a change that costs nothing. */
export function counterKindOf({ money }: SpendingChange): string | undefined {
  return money && `spend:${money.currency}`;
}

export function counterKey({ workspace_id, kind }: SpendingChange, counterKind: string, day: string): string {
  return [workspace_id, kind, counterKind, day].join("|");
}

/** The day of an instant for people who live this many minutes east of UTC. */
export function localDay(at: string, tzOffsetMinutes: number): string {
  return new Date(Date.parse(at) + tzOffsetMinutes * 60_000).toISOString().slice(0, 10);
}

export function reservationFor(
  { policy }: TxnRuntime,
  change: SpendingChange,
  now: string,
): ChangeReservation | undefined {
  const counterKind = counterKindOf(change);
  if (counterKind === undefined) return undefined;
  const counter = counterKey(change, counterKind, localDay(now, policy.tz_offset_minutes));
  // Money that comes in leaves the budget as it is.
  return { counter, amount: Math.max(0, change.money?.amount ?? 0) };
}
