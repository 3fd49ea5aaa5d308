import type { PositionDuty } from "../documents/position.ts";
import { isDutyOf } from "../documents/role-ids.ts";

export interface SupervisedPosition {
  id: string;
  name: { zh: string };
  roles: readonly PositionDuty[];
  supervisor_person_id?: string;
}

/** Who answers for a role's card, and why it is that person. */
export interface ScopeManagerRoute {
  person: string;
  via: "scope_manager" | "owner" | "role_holder";
  /** "own" where there is no approval flow, and the card stays with its proposer. */
  reason: "supervisor" | "no_position" | "no_supervisor" | "self" | "inactive" | "own";
  position_id?: string;
}

export interface ScopeManagerQuestion {
  role_id: string;
  proposer: string;
  owner: string;
  positions: readonly SupervisedPosition[];
  /** The ids of the positions that the proposer holds. */
  heldBy?: readonly string[];
  isActive?: (person_id: string) => boolean;
}

/** Of the positions with this duty: one that the proposer holds, else one where it is a default, else the first. */
export function positionOfRole<Position extends Pick<SupervisedPosition, "id" | "roles">>(
  role_id: string,
  positions: readonly Position[],
  heldBy: readonly string[] = [],
): Position | undefined {
  const dutyIn = ({ roles }: Position) => roles.find((duty) => isDutyOf(role_id, duty));
  const candidates = positions.filter(dutyIn).sort((a, b) => a.id.localeCompare(b.id));
  return (
    candidates.find(({ id }) => heldBy.includes(id)) ??
    candidates.find((position) => dutyIn(position)?.default) ??
    candidates[0]
  );
}

export function resolveScopeManager(question: ScopeManagerQuestion): ScopeManagerRoute {
  const { role_id, proposer, owner, positions, heldBy, isActive } = question;
  const position = positionOfRole(role_id, positions, heldBy);
  if (!position) return { person: owner, via: "owner", reason: "no_position" };
  const { id: position_id, supervisor_person_id: supervisor } = position;
  const toOwner = { person: owner, via: "owner", position_id } as const;
  if (supervisor === undefined) return { ...toOwner, reason: "no_supervisor" };
  if (supervisor === proposer) return { ...toOwner, reason: "self" };
  if (isActive && !isActive(supervisor)) return { ...toOwner, reason: "inactive" };
  return { person: supervisor, via: "scope_manager", reason: "supervisor", position_id };
}

/** The sentence on a card that says why it landed with this person. */
export function scopeManagerReasonText(
  { reason }: Pick<ScopeManagerRoute, "reason">,
  names: { person?: string; position?: string } = {},
): string {
  const position = names.position ? `「${names.position}」岗位` : "这个岗位";
  const person = names.person ?? "";
  return {
    supervisor: `转给了${position}的上级${person}`,
    no_position: `这条职责不在任何岗位里，没有上级，转给了老板${person}`,
    no_supervisor: `${position}没设上级，转给了老板${person}`,
    self: `${position}的上级就是提的人自己，转给了老板${person}`,
    inactive: `${position}的上级已经不在工作区，转给了老板${person}`,
    own: "",
  }[reason];
}
