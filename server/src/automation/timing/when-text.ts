/*
 * Puts a schedule record's timing into a short Chinese phrase. Daily, weekly and interval records
 * are phrased from their own fields, and a cron expression is quoted. An RRULE is split into
 * parts, and what it leaves open is filled in from its scheduled occurrence in the rule's zone.
 * Where the parts don't fit a known phrase, the helpers return undefined and `whenText` falls back
 * to a general one.
 */
import type { ScheduleRecord } from "@quorvane-ai/kiv-schedule-records";
import { parseRRule, partsOf, WEEKDAY_CODES } from "./rrule-text.ts";
import { localTimeIn, officialZone } from "./zones.ts";

/**
 * Indexed by weekday number minus one, so it has to start with Monday.
 */
const WEEKDAY_NAMES = "一二三四五六日";
const SECONDS_OF = new Map([
  ["MINUTELY", 60],
  ["HOURLY", 3600],
]);
/** A rule with any other part gets no phrase: it would leave something out. */
const PHRASED_PARTS = ["FREQ", "INTERVAL", "BYDAY", "BYMONTHDAY", "BYHOUR", "BYMINUTE", "BYSECOND", "WKST"];

/** A record's timing as a person would say it. */
export function whenText(record: ScheduleRecord, fallbackZone = "UTC"): string {
  switch (record.kind) {
    case "daily":
      return `每天 ${record.time.slice(0, 5)}`;
    case "weekly":
      return `${weekdaysText(record.weekdays)} ${record.time.slice(0, 5)}`;
    case "every":
      return intervalText(record.everySeconds);
    case "cron":
      return `按定时规则「${record.expression}」`;
    case "rrule": {
      const parts = partsOf(record.rrule);
      const zone = parseRRule(record.rrule)?.timeZone ?? fallbackZone;
      // This has to come before `ruleText`, which gives up on any rule with a COUNT.
      if (parts.get("COUNT") === "1") return onceText(record.scheduledAt, zone);
      return ruleText(parts, localTimeIn(Date.parse(record.scheduledAt), zone)) ?? "按日历规则重复";
    }
    default:
      return onceText(record.scheduledAt, fallbackZone);
  }
}

function weekdaysText(weekdays: readonly number[]): string {
  // Sorted first, so that 5,1,2,3,4 is also recognised as the working week. `toSorted` leaves the
  // record's own array as it is.
  const days = weekdays.toSorted((a, b) => a - b);
  return days.join() === "1,2,3,4,5" ? "每个工作日" : `每周${days.map((day) => WEEKDAY_NAMES[day - 1]).join("、")}`;
}

function intervalText(seconds: number): string {
  // The largest unit that divides evenly wins: 7200 gives 2 小时, 5400 gives 90 分钟 and 45 gives 45
  // 秒.
  if (seconds % 3600 === 0) return `每隔 ${seconds / 3600} 小时`;
  return seconds % 60 === 0 ? `每隔 ${seconds / 60} 分钟` : `每隔 ${seconds} 秒`;
}

function onceText(instant: string, zone: string): string {
  const local = localTimeIn(Date.parse(instant), officialZone(zone));
  // In a zone that can't be resolved, the instant is shown as it was stored.
  return `${local?.toPlainDateTime().toString({ smallestUnit: "minute" }).replace("T", " ") ?? instant} 一次`;
}

/** What the rule leaves to its start is read from an occurrence. */
function ruleText(parts: Map<string, string>, occurrence: Temporal.ZonedDateTime | undefined): string | undefined {
  // A text without an RRULE line is caught here too: `partsOf` then gives a single part with an
  // empty name, which is not in the list.
  if (!occurrence || parts.keys().some((name) => !PHRASED_PARTS.includes(name))) return undefined;
  const interval = Number(parts.get("INTERVAL") ?? 1);
  const unit = SECONDS_OF.get(parts.get("FREQ") ?? "");
  if (unit) return intervalText(unit * interval);
  // Every second day or week has no phrase, so such a rule ends in the fallback.
  const days = interval === 1 ? daysText(parts, occurrence) : undefined;
  const listOf = (name: string, implied: number) =>
    (parts.get(name) ?? String(implied)).split(",").map((value) => value.padStart(2, "0"));
  // Each hour is paired with each minute: `BYHOUR=9,14;BYMINUTE=0,30` gives 09:00, 09:30, 14:00
  // and 14:30. More than six times are too many for a phrase.
  const times = listOf("BYHOUR", occurrence.hour).flatMap((hour) =>
    listOf("BYMINUTE", occurrence.minute).map((minute) => `${hour}:${minute}`),
  );
  return days && times.length <= 6 ? `${days} ${times.join("、")}` : undefined;
}

function daysText(parts: Map<string, string>, { day, dayOfWeek }: Temporal.ZonedDateTime): string | undefined {
  const [freq, byDay, byMonthDay] = [parts.get("FREQ"), parts.get("BYDAY"), parts.get("BYMONTHDAY")];
  // Days counted from the month's end, such as -1, are kept out and reach the undefined below.
  if (freq === "MONTHLY" && !byDay && !byMonthDay?.includes("-"))
    return `每月 ${byMonthDay?.replaceAll(",", "、") ?? day} 日`;
  if (byMonthDay || (freq !== "DAILY" && freq !== "WEEKLY")) return undefined;
  // A DAILY rule with BYDAY fires on those weekdays alone, which is how `cronParts` writes a cron
  // with weekdays, so it reads as a weekly one.
  if (byDay) return weekdaysText(byDay.split(",").map((code) => WEEKDAY_CODES.indexOf(code) + 1));
  return freq === "DAILY" ? "每天" : weekdaysText([dayOfWeek]);
}
