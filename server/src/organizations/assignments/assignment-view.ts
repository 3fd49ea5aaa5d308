/*
 * Looks up an assignment within one brand and shapes it for the API, with names, position and any
 * pending reconfirmation added.
 */
import { ApiError, type AssignmentView } from "@plenvaro/api";
import type { Assignment } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";
import type { OrgContext } from "../org-context.ts";

/** One of this brand's, live or revoked. */
export function requireAssignment(brand: Brand, id: string): Assignment {
  const assignment = brand.server.roles.assignments.get(id);
  // An unknown id and another brand's assignment get the same answer, so the error doesn't reveal
  // that the id exists elsewhere.
  if (assignment?.workspace_id !== brand.id) throw new ApiError("not_found", `没有这条分配：${id}`);
  return assignment;
}

export function assignmentViewOf(
  { brand, chart }: Pick<OrgContext, "brand" | "chart">,
  { automation_state: _state, ...assignment }: Assignment,
): AssignmentView {
  // A placement can point to a position that the chart doesn't find; `position_id` is then left
  // out.
  const placed = chart.placements.get(assignment.id);
  const stale = brand.server.roles.staleMajor(assignment.id);
  return {
    ...assignment,
    person_name: chart.personName(assignment.person_id),
    role_name: chart.roleOf(assignment.role_id)?.name.zh ?? assignment.role_id,
    ...(placed !== undefined && chart.positionOf(placed) && { position_id: placed }),
    ...(stale && { needs_reconfirm: { from: stale.from, to: stale.to } }),
  };
}
