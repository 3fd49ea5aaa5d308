import { resolveTimeZone } from "@plenvaro/contracts/text";
import type { Brand } from "../assembly/brand.ts";

/** By what a brand has stored. Testing a zone's name is slow, and every list of todos asks for it. */
const ZONES = new Map<string | undefined, string>();

export function zoneOf({ id, server }: Brand): string {
  return ZONES.getOrInsertComputed(server.identity.getWorkspace(id)?.tz, (tz) => resolveTimeZone(tz));
}

/** In minutes from UTC, as it is now: it follows the zone through its clock changes. */
export function offsetOf(brand: Brand): number {
  return Temporal.Instant.from(brand.clock.now()).toZonedDateTimeISO(zoneOf(brand)).offsetNanoseconds / 60e9;
}
