/** `weekday` counts as cron does: Sunday is 0. */
export interface WeeklyTime {
  weekday: number;
  hour: number;
  minute: number;
}

/**
 * The position is the cron weekday, so Sunday must stay first here and in `ENGLISH_DAYS`.
 */
const DAY_NAMES = ["周日", "周一", "周二", "周三", "周四", "周五", "周六"];
/**
 * The lookarounds demand a whole word, with an optional plural: "mondays" matches, "money"
 * doesn't.
 */
const ENGLISH_DAYS = [
  "sun(?:day)?",
  "mon(?:day)?",
  "tue(?:s|sday)?",
  "wed(?:nesday)?",
  "thu(?:rs?|rsday)?",
  "fri(?:day)?",
  "sat(?:urday)?",
].map((day) => new RegExp(`(?<![a-z])${day}s?(?![a-z])`));

/**
 * Takes one plain minute, hour and weekday digit. Lists, ranges and steps don't match, so such
 * tasks aren't shown as weekly.
 */
const WEEKLY_CRON = /^(\d+)\s+(\d+)\s+\*\s+\*\s+(\d)$/;
const CHINESE_DAY = /(?:周|星期|礼拜)([日天一二三四五六])/;
/**
 * Order matters, as the first pattern that matches wins. In "9:30pm" the last one alone would take
 * 30 for the hour.
 */
const TIMES = [
  /(?<!\d)(?<hour>\d{1,2})\s*[:：]\s*(?<minute>\d\d)/,
  /(?<!\d)(?<hour>\d+)\s*点\s*(?:(?<half>半)|(?<minute>\d+)\s*分?)?/,
  /(?<!\d)(?<hour>\d+)(?=\s*[ap]m(?![a-z]))/,
];

/** "周一 09:00". Nothing for a task that doesn't fire once a week. */
export function formatWeekly({ trigger }: { trigger: { kind: string; expr?: string } }): string | undefined {
  // No match gives an empty array, hence the check below. "5 9 * * 7" becomes "周日 09:05", since 7
  // % 7 is 0.
  const [, minute, hour, weekday] = (trigger.kind === "cron" && WEEKLY_CRON.exec(trigger.expr?.trim() ?? "")) || [];
  if (minute === undefined || hour === undefined) return undefined;
  return `${DAY_NAMES[Number(weekday) % 7]} ${hour.padStart(2, "0")}:${minute.padStart(2, "0")}`;
}

/** Reads a weekday and a time of day from a person's words. */
export function parseWeekly(words: string): WeeklyTime | undefined {
  const text = words.trim().toLowerCase();
  const weekday = weekdayIn(text);
  const time = TIMES.map((pattern) => pattern.exec(text)).find((match) => match !== null);
  if (weekday === undefined || !time?.groups) return undefined;
  // Only directly after the time: "Instagram" holds an "am" too.
  const [, meridiem] = /^\s*([ap]m)(?![a-z])/.exec(text.slice(time.index + time[0].length)) ?? [];
  const minute = time.groups.half ? 30 : Number(time.groups.minute ?? 0);
  const hour = hourOfDay(Number(time.groups.hour), text, meridiem);
  // Checked after the shift to 24 hours. "25点" gives nothing instead of rolling over into the next
  // day.
  return hour > 23 || minute > 59 ? undefined : { weekday, hour, minute };
}

function weekdayIn(text: string): number | undefined {
  const [, day] = CHINESE_DAY.exec(text) ?? [];
  // "三" is at index 2 and gives 3. "日" and "天" aren't in the string, so -1 + 1 makes them Sunday.
  if (day !== undefined) return "一二三四五六".indexOf(day) + 1;
  // With several English days the earliest in the week wins, not the first one written: "friday or
  // monday" gives 1.
  const index = ENGLISH_DAYS.findIndex((pattern) => pattern.test(text));
  return index === -1 ? undefined : index;
}

function hourOfDay(hour: number, text: string, meridiem: string | undefined): number {
  // "下午3点" becomes 15. An hour of 12 or more is left alone, so 12pm stays 12 and 15pm stays 15,
  // while 12am becomes 0 below.
  if (hour < 12 && (meridiem === "pm" || /下午|晚上|傍晚/.test(text))) return hour + 12;
  return hour === 12 && (meridiem === "am" || /凌晨|早上|上午/.test(text)) ? 0 : hour;
}
