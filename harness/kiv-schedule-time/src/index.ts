export { CRON_FIELDS, type CronFieldSpec, cronFieldValues } from "./cron-field.ts";
export { Duration, type DurationParts } from "./duration.ts";
export { canonicalizeTimeZone, type TimeZoneResult } from "./time-zone.ts";
