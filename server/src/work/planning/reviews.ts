import type { Actor } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { buildReview, dayRange, type Period, type Review, type ReviewKind } from "@plenvaro/work";
import { offsetOf, zoneOf } from "../../assembly/brand-zone.ts";
import type { DeskContext } from "../desk-context.ts";
import { outcomesIn, waitingCards } from "../own-cards.ts";
import { currentProgress } from "./goals.ts";
import { calendarOf } from "./own-calendar.ts";

/** Of the period in which `now` lies. A review that comes late names the time at which it was due. */
export async function createReview(
  desk: DeskContext,
  actor: Actor,
  kind: ReviewKind,
  now = desk.work.now(),
): Promise<Review> {
  const { brand, work, slots } = desk;
  const { person_id } = actor;
  const tz_offset_minutes = offsetOf(brand, now);
  const today = dayRange({ now, tz_offset_minutes });
  // The period ends with the day of `now`, not with the week or month: a weekly review made on a
  // Wednesday covers Monday to the end of Wednesday.
  const period = reviewWindow(kind, now, today.to, slots.reportTz?.(brand) ?? zoneOf(brand));
  const duplicates = kind === "day" ? undefined : await slots.duplicates?.(brand, actor);
  const draft = buildReview({
    now,
    person_id,
    tz_offset_minutes,
    period: { kind, ...period },
    goals: await currentProgress(desk, actor),
    outcomes: outcomesIn(brand, person_id, { from: period.start, to: period.end }),
    todos: work.listTodos({ owner: person_id, ...today }),
    meetings: await calendarOf(desk, actor, today, ["meeting"]),
    duplicates: duplicates?.length ? duplicates : undefined,
    lessons: await slots.lessons?.(brand, actor, { from: period.start, to: period.end }),
    digests: kind === "week" ? await slots.digests?.(brand, actor, { from: period.start, to: period.end }) : undefined,
    tomorrow: {
      now: new Date(Date.parse(now) + DAY_MS).toISOString(),
      inbox: work.inbox(person_id),
      cards_waiting: waitingCards(brand, person_id).length,
      delegate_to: actor.assignment_id,
    },
  });
  return work.saveReview(draft);
}

/** From the beginning of the present day, week or month in that zone, to `end`. Weeks begin on Monday. */
function reviewWindow(kind: ReviewKind, now: string, end: string, zone: string): Period {
  const local = Temporal.Instant.from(now).toZonedDateTimeISO(zone);
  // How many days to go back. On Wednesday the 17th that is 0 for a day, 2 for a week (to Monday
  // the 15th) and 16 for a month (to the 1st).
  const days = { day: 0, week: local.dayOfWeek - 1, month: local.day - 1 }[kind];
  // Calendar days are subtracted in the zone before `startOfDay`, so a change of the clocks in
  // between doesn't move the start off midnight.
  return { start: new Date(local.subtract({ days }).startOfDay().epochMilliseconds).toISOString(), end };
}
