// How a rule-based turn reads a request for a reminder, and writes it as a recurrence rule.

const ASKS = /提醒我|每天|每周|工作日|分钟后|小时后|定时/;
export const HAS_CLOCK = /\d{1,2}\s*[点:：时]/;

const WEEKDAY_CODES = new Map(
  Object.entries({ 一: "MO", 二: "TU", 三: "WE", 四: "TH", 五: "FR", 六: "SA", 日: "SU", 天: "SU" }),
);

export function asksForSchedule(brief: string): boolean {
  return ASKS.test(brief);
}

/** The recurrence code of the character after "周" or "星期". */
export function weekdayCodeOf(word: string): string | undefined {
  return WEEKDAY_CODES.get(word);
}

export function clockRule(hour: number, minute: number): string {
  return `BYHOUR=${hour};BYMINUTE=${minute};BYSECOND=0`;
}

export function oneTimeRule(now: string, delaySeconds: number): string {
  const start = new Date(Date.parse(now) + delaySeconds * 1000).toISOString().replace(/[-:]|\.\d+/g, "");
  return `DTSTART:${start}\nRRULE:FREQ=DAILY;COUNT=1`;
}
