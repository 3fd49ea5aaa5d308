import { normalizeMarkets } from "@plenvaro/contracts/profiles";
import { isRecord } from "@quorvane-ai/kiv-util-values";

/** The countries of the markets that a shop sells in. Drafts and markets that are switched off don't count. */
export function countriesOfMarkets(answer: unknown): string[] {
  const isSelling = (market: unknown) =>
    at(market, "enabled") !== false && at(market, "status") !== "DRAFT" && at(market, "status") !== "INACTIVE";
  const regions = listOf(at(answer, "markets") ?? answer)
    .filter(isSelling)
    .flatMap((market) => {
      const own = listOf(at(market, "regions"));
      return own.length > 0 ? own : listOf(at(market, "conditions", "regionsCondition", "regions"));
    });
  return normalizeMarkets(regions.map(countryCodeOf));
}

/** The countries that a shop ships to, from delivery profiles or a plain list of zones. "Rest of the world" is none. */
export function countriesOfZones(answer: unknown): string[] {
  const profiles = at(answer, "deliveryProfiles");
  const zones = profiles ? zonesOf(profiles) : listOf(at(answer, "shipping_zones") ?? at(answer, "zones") ?? answer);
  return normalizeMarkets(zones.flatMap((zone) => listOf(at(zone, "countries"))).map(countryCodeOf));
}

function zonesOf(deliveryProfiles: unknown): unknown[] {
  return listOf(deliveryProfiles)
    .flatMap((profile) => listOf(at(profile, "profileLocationGroups")))
    .flatMap((group) => listOf(at(group, "locationGroupZones")))
    .map((node) => at(node, "zone"));
}

function countryCodeOf(entry: unknown): unknown {
  if (at(entry, "code", "restOfWorld") === true) return undefined;
  return at(entry, "code", "countryCode") ?? at(entry, "code") ?? at(entry, "countryCode") ?? entry;
}

/** A list as it is, or the nodes of a GraphQL connection. */
function listOf(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  const edges = at(value, "edges");
  if (Array.isArray(edges)) return edges.map((edge) => at(edge, "node"));
  const nodes = at(value, "nodes");
  return Array.isArray(nodes) ? nodes : [];
}

function at(value: unknown, ...path: string[]): unknown {
  return path.reduce((member, key) => (isRecord(member) ? member[key] : undefined), value);
}
