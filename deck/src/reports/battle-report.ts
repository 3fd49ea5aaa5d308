/*
 * Counts one local day of agents' and people's work from an event list. `battleReport` finds the
 * day that holds `now`, keeps the events inside it, and takes each figure as a count over one
 * event type, narrowed by actor or by run where needed.
 */
import type { EventEnvelope } from "@plenvaro/contracts";
import type { QueryContext } from "../blocks/query-context.ts";
import { DAY, inWindow, localDate, startOfDay } from "../blocks/windows.ts";

/** What agents and people have done today. */
export interface BattleTally {
  date: string;
  /** Runs that ended without asking anybody. */
  ai_handled: number;
  /** Decisions of people. */
  handled: number;
  auto_sent: number;
  /** Cards that were put before a person. */
  intercepted: number;
}

/** All that the tally reads. */
export const BATTLE_EVENT_TYPES = [
  "run.completed",
  "approval.created",
  "approval.decided",
  "approval.auto_approved",
] as const;

export function battleReport(
  events: readonly EventEnvelope[],
  { now, tz_offset_minutes }: Pick<QueryContext, "now" | "tz_offset_minutes">,
): BattleTally {
  // An unreadable `now` parses to NaN, which `|| 0` turns into the epoch, so the date can still be
  // formed.
  const from = startOfDay(Date.parse(now) || 0, tz_offset_minutes);
  const today = events.filter(({ at }) => inWindow(Date.parse(at), { from, to: from + DAY }));
  const ofType = (wanted: (typeof BATTLE_EVENT_TYPES)[number]) => today.filter(({ type }) => type === wanted);
  const created = ofType("approval.created");
  // Cards without a run id add nothing here. A completed run without one therefore finds no match
  // and counts as `ai_handled`.
  const askingRuns = new Set<string | undefined>(created.flatMap((event) => runOf(event) ?? []));
  return {
    date: localDate(from, tz_offset_minutes),
    ai_handled: ofType("run.completed").filter((event) => !askingRuns.has(runOf(event))).length,
    handled: ofType("approval.decided").filter(({ actor }) => actor.kind === "person").length,
    auto_sent: ofType("approval.auto_approved").length,
    intercepted: created.length,
  };
}

/**
 * The correlation's run id wins; the actor's is the fallback.
 */
function runOf({ correlation, actor }: EventEnvelope): string | undefined {
  return correlation.run_id ?? actor.run_id;
}
