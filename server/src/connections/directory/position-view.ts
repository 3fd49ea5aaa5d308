/*
 * Looks an id up as a position first, then as one of the person's active assignments, and gives
 * its name and role ids in one shape. An assignment without a position stands for its own role
 * alone, and an id that is neither ends in not_found.
 */
import type { PositionOfPerson } from "@plenvaro/api/routes/connections/directory";
import { isWorkspaceBaseRole } from "@plenvaro/roles";
import type { Org } from "../../organizations/org.ts";
import { ConnectionDirectoryError } from "./directory-error.ts";

type Position = ReturnType<Org["requirePosition"]>;

/** What a position's id, or that of one of the person's assignments, stands for: its name, and the roles that count. */
export function positionOfPerson(org: Org, person_id: string, id: string): PositionOfPerson {
  const held = org.activeAssignments(person_id);
  const viewOf = ({ id: position_id, name, roles }: Position): PositionOfPerson => {
    const own = roles.map(({ role }) => role).filter((role) => !isWorkspaceBaseRole(role));
    // With own roles A and B and only B held, the result is B. With neither held, it is both.
    const holds = own.filter((role) => held.some(({ role_id }) => role_id === role));
    return { position_id, position_name: name.zh, role_ids: holds.length > 0 ? holds : own };
  };
  const position = org.positionFor(id);
  if (position) return viewOf(position);
  const assignment = held.find((each) => each.id === id);
  if (!assignment) throw new ConnectionDirectoryError("not_found", `没有这个岗位：${id}`);
  const its = org.positionOfAssignment(assignment);
  if (its) return viewOf(its);
  const { role_id } = assignment;
  return { position_id: id, position_name: org.roleOf(role_id)?.name.zh ?? role_id, role_ids: [role_id] };
}
