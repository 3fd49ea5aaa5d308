export interface SupportCalendar {
  /** "always" counts every minute. */
  mode: "always" | "business_hours";
  /** From 1 for Monday to 7 for Sunday. */
  business_days: readonly number[];
  /** Local dates, such as "2026-10-01". */
  holidays: readonly string[];
  /** In hours of the local day. The end no longer belongs to it. */
  business_hours: { start: number; end: number };
  /** An IANA name. */
  timeZone: string;
}
