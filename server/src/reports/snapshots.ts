import type { Actor } from "@plenvaro/contracts";
import { DAY, startOfDay, type QueryContext } from "@plenvaro/deck/blocks";
import type { ComputedReport, ReportRefresh } from "@plenvaro/deck/reports";
import { hasFailedSource } from "../workstation/index.ts";
import type { ReportAccess } from "./report-access.ts";
import type { ReportStore, StoredSnapshot } from "./report-store.ts";

export const DRAFT_PREFIX = "draft_";

const HOUR = 3_600_000;
/** A report's day turns at six in the morning, local time. */
const DAY_TURN = 6 * HOUR;

/** A report whose newest snapshot is older than this is due for another. */
export function lastSlot(refresh: ReportRefresh, computed_at: string, tzOffsetMinutes: number): number {
  const at = Date.parse(computed_at);
  if (refresh === "on_open") return at - HOUR;
  const slot = startOfDay(at - DAY_TURN, tzOffsetMinutes) + DAY_TURN;
  if (refresh === "daily") return slot;
  const daysSinceMonday = (new Date(slot + tzOffsetMinutes * 60_000).getUTCDay() + 6) % 7;
  return slot - daysSinceMonday * DAY;
}

/** The person's own, newest first. One with figures of a source that they may no longer read is left out. */
export function visibleSnapshots(store: ReportStore, actor: Actor, { spec, mayRead }: ReportAccess): StoredSnapshot[] {
  return store.snapshots(actor.person_id, spec.id).filter(({ sources }) => sources.every(mayRead));
}

export function remember(
  store: ReportStore,
  actor: Actor,
  access: ReportAccess,
  report: ComputedReport,
  { sources, tz_offset_minutes }: QueryContext,
): void {
  if (report.id.startsWith(DRAFT_PREFIX)) return;
  // A slot has one snapshot: a moment's failure would leave the whole day or week without figures.
  if (hasFailedSource({ sources })) return;
  const newest = visibleSnapshots(store, actor, access).find(({ range }) => range === report.range);
  if (newest && Date.parse(newest.at) >= lastSlot(report.refresh, report.computed_at, tz_offset_minutes)) return;
  const read = sources.filter(({ connected }) => connected).map(({ id }) => id);
  store.addSnapshot(actor.person_id, report, read);
}
