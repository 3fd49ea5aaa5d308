/*
 * Sums up what a position or a single role can do. Both summaries look up role ids in the chart,
 * leave out the unknown ones, and let `reachOf` merge the capabilities, panels and domains of the
 * rest.
 */
import type { PositionSummary, ScopeSummary } from "@plenvaro/api";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { LocalizedText, Persona, RoleDefinition } from "@plenvaro/roles";
import { personaTextIn } from "@plenvaro/roles/personas";
import type { OrgChart } from "../organizations/chart/org-chart.ts";

const PERSONA_HINT_CHARACTERS = 200;

/** What a position may do. A role that is unknown stays in `roles` and adds nothing. */
export function positionSummary(
  chart: Pick<OrgChart, "roleOf">,
  { id, name, persona }: { id: string; name: LocalizedText; persona?: Persona },
  role_ids: string[],
): PositionSummary {
  const known = role_ids.flatMap((role_id) => chart.roleOf(role_id) ?? []);
  // A persona without text gives an empty hint, and the key is then left out of the result.
  const persona_hint = cutCharacters(personaTextIn(persona, "zh"), PERSONA_HINT_CHARACTERS);
  return {
    position_id: id,
    name: name.zh,
    ...(persona_hint !== "" && { persona_hint }),
    roles: role_ids,
    ...reachOf(known),
    role_summaries: known.map((role) => ({
      role_id: role.id,
      name: role.name.zh,
      description: role.description,
      ...reachOf([role]),
    })),
  };
}

/** A scope is a position or a single role. */
export function scopeSummary(chart: OrgChart, scope_id: string): ScopeSummary | undefined {
  const position = chart.positionFor(scope_id);
  // Without a position, the dot is what marks an id as a role's. An unknown id with a dot still
  // gets a summary, with itself as the role and empty lists, while one without a dot gets
  // undefined.
  if (!position && !scope_id.includes(".")) return undefined;
  const roles = position?.roles.map(({ role }) => role) ?? [scope_id];
  const known = roles.flatMap((role_id) => chart.roleOf(role_id) ?? []);
  return {
    scope_id,
    ...(position && { label: position.name.zh }),
    roles,
    ...reachOf(known),
    descriptions: known.map(({ description }) => description).filter((text) => text.trim() !== ""),
  };
}

function reachOf(roles: RoleDefinition[]): Pick<ScopeSummary, "capabilities" | "panels" | "domains"> {
  // Values keep the order in which they are first met: ["a", "b"] and ["b", "c"] give ["a", "b",
  // "c"].
  const union = (listOf: (role: RoleDefinition) => string[]) => [...new Set(roles.flatMap(listOf))];
  return {
    capabilities: union((role) => role.capabilities),
    panels: union((role) => role.panels),
    domains: union((role) => role.scopes.map(({ domain }) => domain)),
  };
}
