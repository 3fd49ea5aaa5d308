import { DAY_MS } from "../durations.ts";
import { numberOf, recordOf, recordsOf, textOf, textsOf, timeOf } from "../text/lenient.ts";

export const OFFICIAL_CONTENT_SUMMARY_DAYS = 30;
export const OFFICIAL_CONTENT_SUMMARY_MAX_TITLES = 3;
export const OFFICIAL_CONTENT_SUMMARY_MAX_POSITIONS = 50;

const POSITION_ID = /^[a-z0-9][a-z0-9._-]{0,63}$/;

/** What a summary reads of a signed content manifest. */
export interface SummarizedManifest {
  channel: string;
  serial: number;
  created_at: string;
  items: readonly { title: string; released_at?: string; positions?: readonly string[]; urgent?: boolean }[];
}

export interface ContentSummaryOptions {
  /** The end of the window. */
  now: string;
  days?: number;
  positions?: readonly string[];
}

export interface PositionUpdates {
  position_id: string;
  count: number;
  urgent: boolean;
  /** The newest first. */
  titles: string[];
}

export interface OfficialContentSummary {
  channel: string;
  available: boolean;
  since: string;
  until: string;
  serial: number;
  positions: PositionUpdates[];
}

export interface ContentApplyFacts {
  /** The brand belongs to a company, not to one person. */
  company: boolean;
  is_owner: boolean;
  person_id: string;
  position_supervisor?: string;
}

/** The position ids of a summary request: `undefined` when it names none, `null` when the request is bad. */
export function parseContentPositionsQuery(raw: unknown): string[] | null | undefined {
  const pieces = textOf(raw).split(",");
  const ids = [...new Set(pieces.map((piece) => piece.trim()).filter(Boolean))];
  if (ids.length === 0) return undefined;
  return ids.length <= OFFICIAL_CONTENT_SUMMARY_MAX_POSITIONS && ids.every((id) => POSITION_ID.test(id)) ? ids : null;
}

/** The updates of the last days for each position that has any. Both ends of the window belong to it. */
export function summarizeOfficialContent(
  manifest: SummarizedManifest,
  options: ContentSummaryOptions,
): OfficialContentSummary {
  const { channel, serial, created_at, items } = recordOf(manifest);
  const { now, days, positions } = recordOf(options);
  const until = timeOf(now) || 0;
  const since = new Date(until - (numberOf(days) ?? OFFICIAL_CONTENT_SUMMARY_DAYS) * DAY_MS).getTime() || 0;
  const newestFirst = recordsOf(items)
    .map((item) => ({ item, at: timeOf(item.released_at ?? created_at) }))
    .filter(({ at }) => at >= since && at <= until)
    .toSorted((a, b) => b.at - a.at);
  const wanted = Array.isArray(positions) ? new Set(positions) : undefined;
  return {
    channel: textOf(channel),
    available: true,
    since: new Date(since).toISOString(),
    until: new Date(until).toISOString(),
    serial: numberOf(serial) ?? 0,
    positions: updatesByPosition(newestFirst.map(({ item }) => item))
      .filter(({ position_id }) => wanted?.has(position_id) ?? true)
      .toSorted((a, b) => a.position_id.localeCompare(b.position_id)),
  };
}

/** In a company the brand's owner or the position's supervisor decides. Facts that are unknown count against. */
export function canApplyContentUpdates(facts: ContentApplyFacts): { ok: true } | { ok: false; reason: string } {
  const { company, is_owner, person_id, position_supervisor } = recordOf(facts);
  const supervises = textOf(position_supervisor) !== "" && position_supervisor === person_id;
  return company === false || is_owner === true || supervises
    ? { ok: true }
    : { ok: false, reason: "有更新，等负责人看" };
}

/** The ISO 8601 week of an instant in UTC, such as "2026-W01"; an empty text for what is no time. */
export function isoWeekOf(at: string | number | Date): string {
  const time = at instanceof Date ? at.getTime() : (numberOf(at) ?? timeOf(at));
  if (Number.isNaN(time)) return "";
  const weekday = (new Date(time).getUTCDay() + 6) % 7;
  const thursday = new Date(time + (3 - weekday) * DAY_MS);
  const year = thursday.getUTCFullYear();
  const week = 1 + Math.floor((thursday.getTime() - new Date(0).setUTCFullYear(year)) / (7 * DAY_MS));
  return `${year}-W${String(week).padStart(2, "0")}`;
}

function updatesByPosition(items: Record<string, unknown>[]): PositionUpdates[] {
  const rows = new Map<string, PositionUpdates>();
  for (const item of items) {
    for (const position_id of new Set(textsOf(item.positions))) {
      const row = rows.get(position_id) ?? { position_id, count: 0, urgent: false, titles: [] };
      row.count += 1;
      row.urgent ||= item.urgent === true;
      if (row.titles.length < OFFICIAL_CONTENT_SUMMARY_MAX_TITLES) row.titles.push(textOf(item.title));
      rows.set(position_id, row);
    }
  }
  return [...rows.values()];
}
