export { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
export { type Cron, HORIZON_MS, nextCronAfter, parseCron } from "./cron.ts";
export { makeIdFactory } from "./ids.ts";
export { MARKET_ZONE, marketTimeZone } from "./market-zones.ts";
export { type ReportWeek, reportWeek } from "./report-week.ts";
export { invalid, notFound, ScheduleError, type ScheduleErrorCode } from "./schedule-error.ts";
export { type LocalDate, localMidnight, tzOffsetMinutes, type WallClock, wallClock } from "./time-zones.ts";
