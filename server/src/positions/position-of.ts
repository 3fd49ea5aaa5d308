/*
 * Settles which position a run belongs to, and which duties its actor has beside it there.
 * `positionOf` tries the placement recorded for the assignment, then the positions whose roles
 * fit, then where the role's active assignments are placed. If these leave a doubt it returns a
 * note in place of an id. `samePositionSiblingDuties` works through a lookup and needs no chart.
 */
import type { Actor } from "@plenvaro/contracts";
import { baseRoleId } from "@plenvaro/contracts/team";
import { isDutyOf, type Assignment } from "@plenvaro/roles";
import type { OrgChart } from "../organizations/chart/org-chart.ts";

/** The position that a run acts in, or why it goes without one. */
export type RunPosition = { position_id: string; note?: undefined } | { position_id?: undefined; note: string };

export interface SiblingLookup {
  positionOf(role_id: string, assignment_id: string): string | undefined;
  assignmentsOf(person_id: string, workspace_id: string): readonly Assignment[];
}

export interface SiblingDuty {
  assignment_id: string;
  role_id: string;
}

/** It never guesses: a run with another position's persona and memory is worse than one with none. */
export function positionOf(chart: OrgChart, role_id: string, assignment_id?: string): RunPosition {
  const placementOf = (id: string | undefined): string | undefined => {
    const placed = id === undefined ? undefined : chart.placements.get(id);
    return placed === undefined ? undefined : chart.positionFor(placed)?.id;
  };
  // An assignment without a placement, or with one that the chart can't resolve, falls through to
  // the search by role.
  const placed = placementOf(assignment_id);
  if (placed !== undefined) return { position_id: placed };

  const name = chart.roleOf(role_id)?.name.zh ?? role_id;
  const fitting = chart.positions().filter(({ roles }) => roles.some((duty) => isDutyOf(role_id, duty)));
  const [first, second] = fitting;
  if (!first) return { note: `「${name}」不在任何岗位模板里，这次运行跳过岗位层` };
  if (!second) return { position_id: first.id };

  const live = chart.memberIds().flatMap((person_id) => chart.activeAssignments(person_id));
  const ofRole = live.filter((assignment) => baseRoleId(assignment.role_id) === baseRoleId(role_id));
  // Unplaced assignments stay in the set as undefined on purpose. With one assignment in position
  // "a" and another unplaced, the size is 2 and the run gets a note, since the unplaced one might
  // belong elsewhere.
  const places = new Set(ofRole.map(({ id }) => placementOf(id)));
  const [only] = places;
  if (places.size === 1 && only !== undefined) return { position_id: only };
  return { note: `「${name}」同时挂在 ${fitting.length} 个岗位里，分配上没记是哪一个，这次运行跳过岗位层` };
}

/** The actor's own duty first, then the person's other duties in the same position. */
export function samePositionSiblingDuties(lookup: SiblingLookup, actor: Required<Actor>): SiblingDuty[] {
  const { assignment_id, role_id, person_id, workspace_id } = actor;
  // A map keeps the place of a key that is set again, so the actor's duty stays first even when
  // the loop meets it too.
  const duties = new Map([[assignment_id, { assignment_id, role_id }]]);
  const position_id = lookup.positionOf(role_id, assignment_id);
  // Without this test, undefined would equal undefined below, and every unplaced duty would pass
  // for a sibling.
  const others = position_id === undefined ? [] : lookup.assignmentsOf(person_id, workspace_id);
  for (const other of others) {
    if (other.revoked_at !== undefined || lookup.positionOf(other.role_id, other.id) !== position_id) continue;
    duties.set(other.id, { assignment_id: other.id, role_id: other.role_id });
  }
  return [...duties.values()];
}
