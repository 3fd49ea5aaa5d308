import type { JsonObject } from "@plenvaro/contracts";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";

/** "+8", "-05:00", "+0800", and the same after "UTC" or "GMT". */
const WHOLE_HOURS = /^(?:UTC|GMT)?([+-])(\d\d?)(?::?00)?$/i;
const MOST_HOURS = 14;
const ZONED_SELECTORS = ["at", "daily", "weekly", "cron"];

/** Companies write their zone as an offset too, which a schedule record doesn't take. */
export function officialZone(zone: string): string {
  const name = zone.trim();
  if (name === "Z" || /^(?:UTC|GMT)$/i.test(name)) return "UTC";
  const [, sign, digits] = WHOLE_HOURS.exec(name) ?? [];
  const hours = Number(digits);
  if (sign === undefined || hours > MOST_HOURS) return name;
  // These zones count westward.
  return hours === 0 ? "UTC" : `Etc/GMT${sign === "+" ? "-" : "+"}${hours}`;
}

export function withZone(selector: JsonObject, companyZone: string): JsonObject {
  const filled = { ...selector };
  for (const name of ZONED_SELECTORS) {
    const timing = selector[name];
    if (!isJsonObject(timing)) continue;
    const { time_zone: given } = timing;
    filled[name] = {
      ...timing,
      time_zone: officialZone(typeof given === "string" && given.trim() ? given : companyZone),
    };
  }
  return filled;
}

/** Nothing for a zone that doesn't exist. */
export function localTimeIn(ms: number, zone: string): Temporal.ZonedDateTime | undefined {
  try {
    return Temporal.Instant.fromEpochMilliseconds(ms).toZonedDateTimeISO(zone);
  } catch {
    return undefined;
  }
}
