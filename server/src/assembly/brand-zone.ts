import { resolveTimeZone } from "@plenvaro/contracts/text";
import { tzOffsetMinutes } from "@plenvaro/schedule";
import type { Brand } from "./brand.ts";

/** By what a brand has stored. Testing a zone's name is slow, and every list of todos asks for it. */
const ZONES = new Map<string | undefined, string>();

export function zoneOf({ id, server }: Brand): string {
  return ZONES.getOrInsertComputed(server.identity.getWorkspace(id)?.tz, (tz) => resolveTimeZone(tz));
}

/** In minutes east of UTC. */
export function offsetOf(brand: Brand, at = brand.clock.now()): number {
  return tzOffsetMinutes(zoneOf(brand), Date.parse(at));
}
