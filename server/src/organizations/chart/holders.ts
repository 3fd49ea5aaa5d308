import { isDutyOf, isWorkspaceBaseRole, OWNER_POSITION_ID, type Assignment, type PositionDuty } from "@plenvaro/roles";
import type { Position } from "./position.ts";

type Held = Pick<Assignment, "id" | "role_id">;

/** The position in which an assignment is placed. Nothing for a loose one: never placed, or its position is gone. */
export type PlacementOf = (assignment_id: string) => string | undefined;

/** A placed assignment counts for its own position alone. Only loose ones are judged by their role. */
export function holdersByPlacement(
  position: Position,
  people: readonly { person_id: string; held: readonly Held[] }[],
  placementOf: PlacementOf,
): string[] {
  const wanted = position.roles.filter((duty) => duty.default === true);
  const duties = position.roles.filter(({ role }) => !isWorkspaceBaseRole(role));
  const isIdentityOnly = position.id === OWNER_POSITION_ID || duties.length === 0;

  function holds(held: readonly Held[]): boolean {
    if (held.some(({ id }) => placementOf(id) === position.id)) return true;
    const loose = held.filter(({ id }) => placementOf(id) === undefined);
    const isFulfilled = (duty: PositionDuty) => loose.some(({ role_id }) => isDutyOf(role_id, duty));
    return isIdentityOnly ? wanted.length > 0 && wanted.every(isFulfilled) : duties.some(isFulfilled);
  }

  return people.filter(({ held }) => holds(held)).map(({ person_id }) => person_id);
}

/** A loose assignment for an optional duty counts for the role's home position, if it has one. */
export function belongsTo(
  assignment: Held,
  position: Position,
  placementOf: PlacementOf,
  homeOf: (role_id: string) => string | undefined,
): boolean {
  const placed = placementOf(assignment.id);
  if (placed !== undefined) return placed === position.id;
  const duty = position.roles.find((candidate) => isDutyOf(assignment.role_id, candidate));
  if (!duty) return false;
  return duty.default !== false || (homeOf(duty.role) ?? position.id) === position.id;
}
