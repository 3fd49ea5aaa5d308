import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { CRON_FIELDS, type CronFieldSpec, cronFieldValues } from "@quorvane-ai/kiv-schedule-time/cron-field";
import { invalid } from "./schedule-error.ts";
import { localMidnight, tzOffsetMinutes, type WallClock, wallClock } from "./time-zones.ts";

export interface Cron {
  minute: ReadonlySet<number>;
  hour: ReadonlySet<number>;
  day: ReadonlySet<number>;
  month: ReadonlySet<number>;
  /** Sunday is 0. */
  dow: ReadonlySet<number>;
  /** The field is anything but a bare `*`. */
  dayRestricted: boolean;
  dowRestricted: boolean;
}

/** Four years, and a day to spare: from one 29 February the next is found. */
export const HORIZON_MS = (4 * 365 + 2) * DAY_MS;

const [MINUTE, HOUR, DAY, MONTH, WEEKDAY] = CRON_FIELDS;

export function parseCron(expr: string): Cron {
  const fields = expr.trim().split(/\s+/);
  if (fields.length !== CRON_FIELDS.length) throw invalid(`cron 必须是「分 时 日 月 周」五段：${expr}`, { expr });
  const [minute = "", hour = "", day = "", month = "", dow = ""] = fields;
  return {
    minute: parseField(minute, MINUTE, "分"),
    hour: parseField(hour, HOUR, "时"),
    day: parseField(day, DAY, "日"),
    month: parseField(month, MONTH, "月"),
    dow: parseField(dow, WEEKDAY, "周"),
    dayRestricted: day !== "*",
    dowRestricted: dow !== "*",
  };
}

/** The first match strictly after `fromMs`. A time that the clocks skip doesn't fire; one that they repeat fires twice. */
export function nextCronAfter(expr: string | Cron, fromMs: number, tz: string): number {
  const cron = typeof expr === "string" ? parseCron(expr) : expr;
  let candidate = Math.floor(fromMs / MINUTE_MS) * MINUTE_MS + MINUTE_MS;
  while (candidate <= fromMs + HORIZON_MS) {
    const wall = wallClock(candidate, tz);
    const next = candidate + MINUTE_MS;
    if (!cron.month.has(wall.month)) {
      candidate = Math.max(next, localMidnight({ ...wall, month: wall.month + 1, day: 1 }, tz));
    } else if (!matchesDay(cron, wall)) {
      candidate = Math.max(next, localMidnight({ ...wall, day: wall.day + 1 }, tz));
    } else if (!cron.hour.has(wall.hour)) {
      // Some zones change their clocks in mid-hour, where a jump would land beyond the start of the next one.
      const nextHour = candidate + (60 - wall.minute) * MINUTE_MS;
      candidate = tzOffsetMinutes(tz, nextHour) === wall.offset ? nextHour : next;
    } else if (!cron.minute.has(wall.minute)) {
      candidate = next;
    } else {
      return candidate;
    }
  }
  throw invalid(`这个 cron 四年内不会触发：${typeof expr === "string" ? expr : "(已解析)"}`);
}

function parseField(text: string, spec: CronFieldSpec, label: string): Set<number> {
  const values = cronFieldValues(text, spec);
  if (values) return new Set(values);
  throw invalid(`cron 的「${label}」要写成 ${spec.min} 到 ${spec.max} 的数字、列表、范围或步长：${text}`, {
    field: text,
  });
}

/** When both day fields are restricted, either is enough. */
function matchesDay(cron: Cron, { day, dow }: WallClock): boolean {
  const [byDate, byWeekday] = [cron.day.has(day), cron.dow.has(dow)];
  return cron.dayRestricted && cron.dowRestricted ? byDate || byWeekday : byDate && byWeekday;
}
