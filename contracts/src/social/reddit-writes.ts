import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { DAY_MS, MINUTE_MS } from "../durations.ts";
import { listOf, recordOf, timeOf } from "../text/lenient.ts";

/** The `form` of an outbound draft that goes to Reddit. */
export const REDDIT_WRITE_FORM = "reddit_write";
export const REDDIT_WRITE_NOTICE_DAYS = 7;

/** "This week" for Reddit's counts: from local midnight on Sunday until now. Nothing for a time that can't be read. */
export function redditWeekWindow(now: string, tzOffsetMinutes = 0): { since: string; until: string } | undefined {
  const offset = Number.isFinite(tzOffsetMinutes) ? tzOffsetMinutes * MINUTE_MS : 0;
  const local = new Date(timeOf(now) + offset);
  const since = new Date(local.setUTCHours(0, 0, 0, 0) - local.getUTCDay() * DAY_MS - offset);
  if (Number.isNaN(since.getTime())) return undefined;
  return { since: since.toISOString(), until: new Date(timeOf(now)).toISOString() };
}

/** Such a card is worked in the browser extension, and the workstation leaves it out of its lists and counts. */
export function isPluginDeskCard(card: { kind: string; payload: unknown; routing?: { rule: string } }): boolean {
  const { kind, payload, routing } = recordOf(card);
  const { kind: change, after, form, desk } = recordOf(payload);
  if (kind === "staged_change") return change === "social_post" && recordOf(after).desk === "plugin";
  if (kind !== "outbound_draft" || form !== REDDIT_WRITE_FORM) return false;
  if (desk === "plugin" || desk === "plenvaro") return desk === "plugin";
  // A manager or an owner who only approves does so on the workstation.
  const { rule } = recordOf(routing);
  return rule !== "scope_manager" && rule !== "owner";
}

export interface RedditWriteRow {
  state: string;
  approval_item_id: string;
  queued_at: string;
  finished_at?: string;
  dismissed?: boolean;
}

/** The recent failures that nobody has dismissed, one for each card. */
export function redditWriteNotices<Row extends RedditWriteRow>(rows: readonly Row[], now: string): Row[] {
  const oldest = timeOf(now) - REDDIT_WRITE_NOTICE_DAYS * DAY_MS;
  const byCard = new Map<string, Row>();
  for (const row of listOf(rows) as Row[]) {
    if (!isRecord(row) || row.state !== "failed" || row.dismissed === true) continue;
    if (timeOf(row.finished_at ?? row.queued_at) < oldest) continue;
    if (!byCard.has(row.approval_item_id)) byCard.set(row.approval_item_id, row);
  }
  return [...byCard.values()];
}
