/*
 * Rewrites an interval, daily, weekly or cron record as an RRULE record. The rule's parts come
 * from the record's kind, and its start line from the record's scheduled occurrence in its own
 * zone. The finished rule is parsed strictly and then compared with the old record from `fromMs`
 * on, so a translation that drifts within the compared steps yields undefined.
 */
import type { CronScheduleRecord, RRuleScheduleRecord, ScheduleRecord } from "@quorvane-ai/kiv-schedule-records";
import { CRON_FIELDS, cronFieldValues } from "@quorvane-ai/kiv-schedule-time";
import { sameOccurrences } from "./occurrences.ts";
import { dtstartLine, parseRRule, WEEKDAY_CODES } from "./rrule-text.ts";
import { localTimeIn } from "./zones.ts";

/** A rule's start has no milliseconds, and an interval's anchor may. */
const INTERVAL_TOLERANCE_MS = 1_000;

/** The same timing as an RRULE record. Nothing where that wouldn't give the same occurrences. */
export function upgradeToRRule(record: ScheduleRecord, fromMs: number): RRuleScheduleRecord | undefined {
  const { id, kind, title, prompt, scheduledAt } = record;
  const zone = "timeZone" in record ? record.timeZone : "UTC";
  const anchor = localTimeIn(Date.parse(scheduledAt), zone)?.toPlainDateTime();
  const parts = rulePartsOf(record);
  const rule = anchor && parts && parseRRule(`${dtstartLine(anchor, zone)}\nRRULE:${parts}`, true);
  if (!rule || !sameOccurrences(record, rule.expression, fromMs, kind === "every" ? INTERVAL_TOLERANCE_MS : 0)) {
    return undefined;
  }
  return Object.freeze({ id, kind: "rrule", title, prompt, rrule: rule.expression, scheduledAt });
}

function rulePartsOf(record: ScheduleRecord): string | undefined {
  switch (record.kind) {
    case "every":
      // 5400 seconds become `INTERVAL=90`, while 90 seconds have no whole number of minutes and
      // are not translated.
      return record.everySeconds % 60 === 0 ? `FREQ=MINUTELY;INTERVAL=${record.everySeconds / 60}` : undefined;
    case "daily":
      // The time of day is left to the start line.
      return "FREQ=DAILY";
    case "weekly":
      return `FREQ=WEEKLY;BYDAY=${record.weekdays.map((day) => WEEKDAY_CODES[day - 1]).join()}`;
    case "cron":
      return cronParts(record);
    default:
      return undefined;
  }
}

function cronParts({ expression }: CronScheduleRecord): string | undefined {
  const fields = expression.trim().split(/\s+/);
  // A `*` for day, month or weekday becomes an empty list, which adds no part to the rule. For
  // minutes and hours it is written out in full, because a rule without them would take both from
  // its start.
  const [minutes, hours, days, months, weekdays] = CRON_FIELDS.map((spec, index) =>
    fields[index] === "*" && index > 1 ? [] : cronFieldValues(fields[index] ?? "", spec),
  );
  if (!minutes || !hours || !days || !months || !weekdays) return undefined;
  // Cron fires when either of the two fits, and a rule only when both do.
  if (days.length > 0 && weekdays.length > 0) return undefined;
  // Day 1 gives MO. `at` counts back from the end for -1, so 0 gives SU just as 7 does.
  const BYDAY = weekdays.map((day) => WEEKDAY_CODES.at(day - 1));
  const lists = Object.entries({ BYMONTH: months, BYMONTHDAY: days, BYDAY, BYHOUR: hours, BYMINUTE: minutes });
  const named = lists.filter(([, values]) => values.length > 0).map(([name, values]) => `${name}=${values.join()}`);
  // `30 9 * * 1` ends up as `FREQ=DAILY;BYDAY=MO;BYHOUR=9;BYMINUTE=30`.
  return ["FREQ=DAILY", ...named].join(";");
}
