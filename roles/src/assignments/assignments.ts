import { baseRoleId } from "@plenvaro/contracts/team";
import type { Clock } from "@plenvaro/core";
import type { LoadedRoles } from "../documents/loaded-roles.ts";
import { assertOnlyTightens } from "../policy/mandates.ts";
import type { WorkspacePolicies } from "../policy/workspace-policies.ts";
import { RoleError } from "../role-error.ts";
import type { AssignmentRecords } from "./assignment-records.ts";
import { buildAssignment, type Assignment, type AssignmentFilter, type AssignmentInput } from "./assignment.ts";

/** Lists are oldest first, and leave out what is revoked unless the filter includes it. */
export interface Assignments {
  create(input: AssignmentInput): Assignment;
  revoke(id: string, options?: { handover_to?: string }): Assignment;
  /** A revoked one too. */
  get(id: string): Assignment | undefined;
  require(id: string): Assignment;
  listByPerson(person_id: string, filter?: AssignmentFilter): Assignment[];
  listByWorkspace(workspace_id: string, filter?: AssignmentFilter): Assignment[];
  listByRole(role_id: string, filter?: AssignmentFilter): Assignment[];
  /** Those of a role and of the company's copies of it. */
  listByBaseRole(role_id: string, filter?: AssignmentFilter): Assignment[];
}

export interface AssignmentsOptions {
  records: AssignmentRecords;
  roles: LoadedRoles;
  policies: WorkspacePolicies;
  clock: Clock;
  newId: (input: AssignmentInput, at: string) => string;
  onStored: (assignment: Assignment) => void;
}

export function createAssignments({
  records,
  roles,
  policies,
  clock,
  newId,
  onStored,
}: AssignmentsOptions): Assignments {
  function save(assignment: Assignment): Assignment {
    records.put(assignment);
    onStored(assignment);
    return assignment;
  }

  function requireAssignment(id: string): Assignment {
    const assignment = records.get(id);
    if (!assignment) throw new RoleError("not_found", `没有这条分配：${id}`);
    return assignment;
  }

  return {
    create(input) {
      const role = roles.require(input.role_id);
      const { role_version = role.version, mandate_overrides } = input;
      if (role_version !== role.version) {
        throw new RoleError("conflict", `role ${role.id} is loaded at ${role.version}, cannot grant ${role_version}`);
      }
      if (mandate_overrides) assertOnlyTightens(mandate_overrides, role, policies.get(input.workspace_id));
      const at = clock.now();
      return save(buildAssignment(newId(input, at), input, role, at));
    },

    revoke(id, { handover_to } = {}) {
      const assignment = requireAssignment(id);
      if (assignment.revoked_at !== undefined) {
        throw new RoleError("conflict", `assignment ${id} is already revoked at ${assignment.revoked_at}`);
      }
      return save({ ...assignment, revoked_at: clock.now(), ...(handover_to !== undefined && { handover_to }) });
    },

    get: (id) => records.get(id),
    require: requireAssignment,
    listByPerson: (person_id, filter) => records.list({ ...filter, person_id }),
    listByWorkspace: (workspace_id, filter) => records.list({ ...filter, workspace_id }),
    listByRole: (role_id, filter) => records.list({ ...filter, role_id }),
    listByBaseRole: (role_id, filter = {}) =>
      records.list(filter).filter((held) => held.role_id === role_id || baseRoleId(held.role_id) === role_id),
  };
}
