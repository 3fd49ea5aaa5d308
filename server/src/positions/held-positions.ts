import { ApiError, type HeldDuty, type HeldPosition } from "@plenvaro/api";
import { isDutyOf, isWorkspaceBaseRole, type Assignment } from "@plenvaro/roles";
import type { OrgChart } from "../organizations/chart/org-chart.ts";
import type { Position } from "../organizations/chart/position.ts";

export type { HeldPosition };

export function heldPositions(chart: OrgChart, person_id: string): HeldPosition[] {
  return chart.positionsHeldBy(person_id).map((position) => viewOf(chart, position, person_id));
}

/** `id` is that of a position, of the packaged one that it was forked from, or of the person's assignment in it. */
export function requireHeld(chart: OrgChart, person_id: string, id: string): HeldPosition {
  const held = heldPositions(chart, person_id);
  const wanted = chart.positionFor(id)?.id;
  const found =
    held.find(({ position_id }) => position_id === wanted) ??
    held.find(({ roles }) => roles.some(({ my_assignment_id }) => my_assignment_id === id));
  if (!found) throw new ApiError("not_found", `你名下没有这个岗位：${id}`);
  return found;
}

/** The duties of the position that its holder can work under. */
export function ownDuties({ roles }: HeldPosition): Required<HeldDuty>[] {
  return roles.filter((duty): duty is Required<HeldDuty> => duty.my_assignment_id !== undefined);
}

function viewOf(chart: OrgChart, position: Position, person_id: string): HeldPosition {
  const duties = position.roles.filter(({ role }) => !isWorkspaceBaseRole(role));
  const general = duties.length === 0;
  // A position without a duty of its own works under what its holder has as a member.
  const own = general
    ? chart.activeAssignments(person_id).filter(({ role_id }) => isWorkspaceBaseRole(role_id))
    : chart.assignmentsIn(position, person_id);
  const listed = general ? position.roles : duties;
  const ofDuties = listed.flatMap((duty) => {
    const held = own.filter(({ role_id }) => isDutyOf(role_id, duty));
    return held.length > 0 ? held.flatMap((one) => dutyView(chart, one.role_id, one)) : dutyView(chart, duty.role);
  });
  const unlisted = own.filter(({ role_id }) => !listed.some((duty) => isDutyOf(role_id, duty)));
  const { id: position_id, name, icon } = position;
  const roles = [...ofDuties, ...unlisted.flatMap((one) => dutyView(chart, one.role_id, one))];
  return { position_id, name, general, roles, ...(icon && { icon }) };
}

/** None for a role that isn't loaded. */
function dutyView(chart: OrgChart, role_id: string, assignment?: Assignment): HeldDuty[] {
  const role = chart.roleOf(role_id);
  if (!role) return [];
  const { name, description, quick_prompts } = role;
  return [{ role_id, name, description, quick_prompts, ...(assignment && { my_assignment_id: assignment.id }) }];
}
