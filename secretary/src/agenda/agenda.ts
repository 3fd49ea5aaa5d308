import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { type Period, startOfDay, utcTime } from "@plenvaro/work";
import { storedProfile, visibleFields } from "../profile/profiles.ts";
import type { SecretaryContext } from "../secretary-context.ts";
import { SecretaryError } from "../secretary-error.ts";
import { alternativeSlots, type Diary, itemsDuring, type Obstacle, obstacleTo, periodOf } from "./free-time.ts";

/** How far ahead the secretary tells of busy times and looks for free ones. */
export const BUSY_HORIZON_DAYS = 7;
export const ALTERNATIVES = 3;

export interface AgendaQuery {
  horizon_days?: number | undefined;
  /** How many are wanted. */
  alternatives?: number | undefined;
}

export interface AgendaCheck {
  ok: boolean;
  reason?: Obstacle;
  /** The titles of what is in the way. Only for somebody who may see the agenda's detail. */
  conflicts?: string[];
  /** None when the slot suits. */
  alternatives: Period[];
}

/** From the earlier of `start` and now, to the horizon after the later. Whole days, since a day's meetings are counted. */
export async function diaryOf(
  secretary: SecretaryContext,
  person_id: string,
  { start = secretary.now(), horizon_days = BUSY_HORIZON_DAYS }: { start?: string; horizon_days?: number } = {},
): Promise<Diary> {
  const local = secretary.localNow();
  const days = [start, local.now].map((time) => startOfDay(Date.parse(time), local.tz_offset_minutes));
  const range = { from: utcTime(Math.min(...days)), to: utcTime(Math.max(...days) + (horizon_days + 1) * DAY_MS) };
  const items = (await secretary.options.agendaOf?.(person_id, range)) ?? [];
  return { ...local, items, availability: storedProfile(secretary, person_id).availability };
}

/** As the person sees it. */
export async function checkAgenda(
  secretary: SecretaryContext,
  person_id: string,
  wanted: Period,
  { horizon_days = BUSY_HORIZON_DAYS, alternatives: count = ALTERNATIVES }: AgendaQuery = {},
): Promise<AgendaCheck> {
  const slot = checkedSlot(wanted);
  const diary = await diaryOf(secretary, person_id, { start: slot.start, horizon_days });
  const reason = obstacleTo(slot, diary);
  if (reason === undefined) return { ok: true, alternatives: [] };
  const from = Math.max(Date.parse(slot.start), Date.parse(diary.now));
  const alternatives = alternativeSlots([diary], { from, horizon_days, minutes: minutesOf(slot), count });
  return { ok: false, reason, ...(reason === "busy" && { conflicts: titlesDuring(slot, diary) }), alternatives };
}

/** Enough checks would map a whole agenda, so there is none without the right to see the availability. */
export async function checkAgendaFor(
  secretary: SecretaryContext,
  viewer: string,
  person_id: string,
  slot: Period,
  query?: AgendaQuery,
): Promise<AgendaCheck> {
  const open = visibleFields(secretary, viewer, person_id);
  if (!open.has("availability")) throw new SecretaryError("forbidden", "对方没有公开忙闲；可以直接约，由本人答复");
  const { conflicts, ...check } = await checkAgenda(secretary, person_id, slot, query);
  return { ...check, ...(conflicts && open.has("agenda_detail") && { conflicts }) };
}

export function titlesDuring(slot: Period, { items }: Diary): string[] {
  return itemsDuring(slot, items).map(({ title }) => title);
}

export function minutesOf({ start, end }: Period): number {
  return (Date.parse(end) - Date.parse(start)) / MINUTE_MS;
}

/** In UTC. */
export function checkedSlot(slot: Period): Period {
  const span = { start: Date.parse(slot.start), end: Date.parse(slot.end) };
  if (span.end > span.start && span.end - span.start <= DAY_MS) return periodOf(span);
  throw new SecretaryError("invalid_input", "结束时间要晚于开始时间，最长一天");
}
