import { randomBytes } from "node:crypto";
import { systemClock, type Clock, type Store } from "@plenvaro/core";
import { AssignmentRecords } from "./assignments/assignment-records.ts";
import type { Assignment, AssignmentInput } from "./assignments/assignment.ts";
import { createAssignments, type Assignments } from "./assignments/assignments.ts";
import { effectiveConfigOf, type EffectiveConfig } from "./assignments/effective-config.ts";
import { LoadedRoles } from "./documents/loaded-roles.ts";
import type { RoleDefinition } from "./documents/role-definition.ts";
import { compilePolicies, createPolicyEngine, type AccessRequest } from "./policy/policy-engine.ts";
import { createWorkspacePolicies, type WorkspacePolicies } from "./policy/workspace-policies.ts";

export interface RoleStoreOptions {
  /** Opened with `ROLES_MIGRATIONS`. Whoever opened it closes it. */
  store: Store;
  roles: readonly RoleDefinition[];
  clock?: Clock;
  newAssignmentId?: (input: AssignmentInput, at: string) => string;
  /** The channels that a brand has connected. */
  connectedOf?: (workspace_id: string) => readonly string[] | undefined;
  /** Told of every assignment that was granted, changed or revoked, once it is stored. */
  onAssignmentChanged?: (assignment: Assignment) => void;
}

/** The one owner of who may do what, in every brand. Nothing in it waits. */
export interface RoleStore {
  roles: LoadedRoles;
  assignments: Assignments;
  policies: WorkspacePolicies;
  /** False for an assignment that is unknown or revoked, or whose role isn't loaded. */
  can(assignment_id: string, domain: string, op: string, request: AccessRequest): boolean;
  effectiveConfig(assignment_id: string, options?: { connected?: readonly string[] }): EffectiveConfig;
}

export function createRoleStore(options: RoleStoreOptions): RoleStore {
  const { store, clock = systemClock, newAssignmentId: newId = randomAssignmentId } = options;
  // The engine gets an assignment's rows at the first question, and loses them when the assignment or a role changes.
  const engine = createPolicyEngine();
  const roles = new LoadedRoles(options.roles, () => engine.clear());
  const policies = createWorkspacePolicies(store);
  const assignments = createAssignments({
    records: new AssignmentRecords(store),
    roles,
    policies,
    clock,
    newId,
    onStored(assignment) {
      engine.remove(assignment.id);
      options.onAssignmentChanged?.(assignment);
    },
  });

  return {
    roles,
    assignments,
    policies,

    can(id, domain, op, request) {
      const assignment = assignments.get(id);
      if (!assignment || assignment.revoked_at !== undefined) return false;
      if (request.range === "assigned" && assignment.ranges.length === 0) return false;
      if (!engine.has(id)) {
        const role = roles.get(assignment.role_id);
        engine.set(id, role ? compilePolicies(assignment, role) : []);
      }
      return engine.can(id, domain, op, request);
    },

    effectiveConfig(id, { connected } = {}) {
      const assignment = assignments.require(id);
      const { role_id, workspace_id } = assignment;
      const channels = connected ?? options.connectedOf?.(workspace_id);
      return effectiveConfigOf(assignment, roles.require(role_id), policies.get(workspace_id), channels);
    },
  };
}

function randomAssignmentId(): string {
  return `asg_${randomBytes(10).toString("hex")}`;
}
