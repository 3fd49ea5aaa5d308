export { CRON_FIELDS, type CronFieldSpec, cronFieldValues } from "./cron-field.ts";
export { Cron, CRON_SEARCH_HORIZON_YEARS } from "./cron.ts";
export { Duration, type DurationParts } from "./duration.ts";
export {
  DAY_MS,
  formatFourDigitYearInstant,
  fourDigitYearEpoch,
  isFourDigitYearInstant,
  type LocalCalendarTime,
  localTimeOf,
  MAX_FOUR_DIGIT_YEAR_MS,
  MIN_FOUR_DIGIT_YEAR_MS,
  parseLocalCalendar,
  parseOffsetInstant,
  resolveLocalInstant,
} from "./instant.ts";
export {
  type Occurrence,
  occurrenceOf,
  type Recurrence,
  type RecurrenceRefusal,
  type RecurrenceResult,
} from "./recurrence.ts";
export { RRule, type RRuleOptions } from "./rrule/rrule.ts";
export { canonicalClientTimeZone, canonicalizeTimeZone, type TimeZoneResult } from "./time-zone.ts";
