import { createHash } from "node:crypto";
import type { OrgChart } from "../chart/org-chart.ts";

/** All that the cloud learns of a brand's people: no addresses, and no rights. */
export interface Roster {
  members: { id: string; name: string; positions?: string[] }[];
  positions: { id: string; name: string }[];
}

const ROSTER_EVENTS = new Set([
  "invitation.accepted",
  "assignment.granted",
  "assignment.revoked",
  // A new link needs a first push.
  "cloud.account_linked",
]);

export function isRosterEvent(type: string): boolean {
  return type.startsWith("membership.") || type.startsWith("position.") || ROSTER_EVENTS.has(type);
}

export function rosterOf(chart: OrgChart): Roster {
  return {
    members: chart.memberIds().map((id) => ({
      id,
      name: chart.personName(id),
      positions: chart.positionsHeldBy(id).map((position) => position.id),
    })),
    positions: chart.positions().map(({ id, name }) => ({ id, name: name.zh })),
  };
}

/** The same for the same roster in any order. */
export function rosterFingerprint({ members, positions }: Roster): string {
  const byId = (a: { id: string }, b: { id: string }): number => a.id.localeCompare(b.id);
  const ordered = {
    members: members.map(({ id, name, positions = [] }) => ({ id, name, positions: positions.toSorted() })).sort(byId),
    positions: positions.toSorted(byId),
  };
  return createHash("sha256").update(JSON.stringify(ordered)).digest("hex");
}
