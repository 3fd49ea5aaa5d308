/*
 * Builds the calendar for response times from the planned hours of the support role's holder and
 * the brand's time zone. Nothing is kept between calls, so a change of holder or hours shows at
 * the next one.
 */
import type { SupportCalendar } from "@plenvaro/support-core/sla";
import type { Brand } from "../../assembly/brand.ts";
import { zoneOf } from "../../assembly/brand-zone.ts";
import { SUPPORT_ROLE_ID } from "../../mail/feature.ts";
import { holderOfRole } from "../../mail/index.ts";
import { work } from "../../work/feature.ts";

const WEEKDAYS = [1, 2, 3, 4, 5];
const ALL_DAYS = [...WEEKDAYS, 6, 7];

/** The working hours of whoever holds the support desk now. Where nobody does, the usual ones. */
export async function calendarOf(brand: Brand): Promise<SupportCalendar> {
  const { planning } = await brand.use(work);
  const { person_id = "" } = holderOfRole(brand, SUPPORT_ROLE_ID) ?? {};
  const { start_min, end_min, weekends } = planning.workHours({ workspace_id: brand.id, person_id });
  // The plan counts in minutes and the calendar in hours, with fractions kept: 570 becomes 9.5.
  return {
    mode: "business_hours",
    business_days: weekends ? ALL_DAYS : WEEKDAYS,
    holidays: [],
    business_hours: { start: start_min / 60, end: end_min / 60 },
    timeZone: zoneOf(brand),
  };
}
