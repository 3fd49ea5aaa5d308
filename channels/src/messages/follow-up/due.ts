import { timeOf } from "@plenvaro/contracts/lenient";
import { addBusinessDays, localDayStart, nextBusinessMorning, type TimeZone } from "./business-days.ts";

export interface FollowUpDueInput {
  /** When our mail that waits for an answer went out. */
  anchor_at: string;
  nudged_at?: string;
  /** A person asked to wait until then. */
  wait_until?: string;
  nudges: number;
  /** The other side said that it would answer then. */
  promised_reply_at?: string;
  tz: TimeZone;
  /** The wait before the first reminder. Each further one waits twice as long. */
  business_days: number;
}

export interface FollowUpDue {
  due_at: string;
  basis: "waited" | "promised" | "default";
}

export function followUpDue(input: FollowUpDueInput): FollowUpDue {
  const { anchor_at, nudged_at, wait_until, nudges, promised_reply_at: promised, tz, business_days } = input;
  const anchor = nudged_at && timeOf(nudged_at) > timeOf(anchor_at) ? nudged_at : anchor_at;
  if (wait_until && timeOf(wait_until) > timeOf(anchor)) return { due_at: wait_until, basis: "waited" };
  if (nudges === 0 && promised && timeOf(promised) >= timeOf(localDayStart(anchor, tz))) {
    return { due_at: nextBusinessMorning(promised, tz), basis: "promised" };
  }
  return { due_at: addBusinessDays(anchor, business_days * 2 ** nudges, tz), basis: "default" };
}
