/*
 * Builds the parts that keep roles, ranges, policies and assignments on one store, and answers
 * questions about a single assignment by its id. The parts that change assignments share
 * `onStored`, which drops the compiled policy rows of the one that changed. `can` compiles them
 * again at the next question, so an answer doesn't rest on rows from before the change.
 */
import { randomBytes } from "node:crypto";
import { systemClock, type Clock, type Store } from "@plenvaro/core";
import { AssignmentRecords } from "./assignments/assignment-records.ts";
import type { Assignment, AssignmentInput } from "./assignments/assignment.ts";
import { createAssignments, type Assignments } from "./assignments/assignments.ts";
import { effectiveConfigOf, type EffectiveConfig } from "./assignments/effective-config.ts";
import { createStoredLevels, type StoredLevels } from "./automation/stored-levels.ts";
import type { RoleSource } from "./documents/bundled-roles.ts";
import { LoadedRoles } from "./documents/loaded-roles.ts";
import { majorOf } from "./documents/major-upgrades.ts";
import type { RoleDefinition } from "./documents/role-definition.ts";
import { compilePolicies, createPolicyEngine, type AccessRequest } from "./policy/policy-engine.ts";
import { createWorkspacePolicies, type WorkspacePolicies } from "./policy/workspace-policies.ts";
import { createProductLines, type ProductLines } from "./ranges/product-lines.ts";
import type { ProductTarget } from "./ranges/product-rule.ts";
import { createRangeGroups, type RangeExpansion, type RangeGroups } from "./ranges/range-groups.ts";
import { resolveChain } from "./ranges/range-records.ts";
import { targetInRange, type RangeVerdict } from "./ranges/target-in-range.ts";

export interface RoleStoreOptions {
  /** Opened with `ROLES_MIGRATIONS`. Whoever opened it closes it. */
  store: Store;
  /** Read on first use. One of `roles` with the same id takes its place. */
  packaged?: RoleSource;
  roles?: readonly RoleDefinition[];
  clock?: Clock;
  newAssignmentId?: (input: AssignmentInput, at: string) => string;
  /** The channels that a brand has connected. */
  connectedOf?: (workspace_id: string) => readonly string[] | undefined;
  /** Told of every assignment that was granted, changed or revoked, once it is stored. */
  onAssignmentChanged?: (assignment: Assignment) => void;
  onRangeExpanded?: (expansion: RangeExpansion) => void;
}

/** A role has changed so much since it was granted that a person should confirm the grant. */
export interface StaleMajor {
  reason: "role_major_upgraded";
  assignment_id: string;
  role_id: string;
  role_name: string;
  /**
   * `from` is the version recorded on the assignment, `to` that of the role as now loaded.
   */
  from: string;
  to: string;
}

/** The one owner of who may do what, in every brand. Nothing in it waits. */
export interface RoleStore extends StoredLevels {
  roles: LoadedRoles;
  rangeGroups: RangeGroups;
  productLines: ProductLines;
  assignments: Assignments;
  policies: WorkspacePolicies;
  /** False for an assignment that is unknown or revoked, or whose role isn't loaded. */
  can(assignment_id: string, domain: string, op: string, request: AccessRequest): boolean;
  effectiveConfig(assignment_id: string, options?: { connected?: readonly string[] }): EffectiveConfig;
  staleMajor(assignment_id: string): StaleMajor | undefined;
  targetInRange(assignment_id: string, target: ProductTarget): RangeVerdict;
}

export function createRoleStore(options: RoleStoreOptions): RoleStore {
  const {
    store,
    packaged,
    onRangeExpanded,
    clock = systemClock,
    newAssignmentId: newId = randomAssignmentId,
  } = options;
  // The engine gets an assignment's rows at the first question, and loses them when the assignment or a role changes.
  const engine = createPolicyEngine();
  // Any number of assignments may hold the role that was registered, so the whole engine is
  // cleared and not one entry.
  const roles = new LoadedRoles({ store, roles: options.roles ?? [], packaged, onRegister: () => engine.clear() });
  const onStored = (assignment: Assignment) => {
    // The rows go before the listener is told, so a listener that calls `can` straight away gets
    // an answer from the new state.
    engine.remove(assignment.id);
    options.onAssignmentChanged?.(assignment);
  };
  // One `records` object serves range groups, product lines, assignments and stored levels. The
  // first two have to exist before `createAssignments`, which takes them in.
  const records = new AssignmentRecords(store);
  const policies = createWorkspacePolicies(store);
  const rangeGroups = createRangeGroups({ store, clock, assignments: records, onStored, onExpanded: onRangeExpanded });
  const productLines = createProductLines(store, clock, records);
  const assignments = createAssignments({
    records,
    roles,
    policies,
    rangeGroups,
    productLines,
    clock,
    newId,
    onStored,
  });

  function live(id: string): Assignment | undefined {
    const assignment = assignments.get(id);
    // An unknown id passes the comparison as well, since `undefined?.revoked_at` is undefined, and
    // the result is then undefined, just as for a revoked assignment.
    return assignment?.revoked_at === undefined ? assignment : undefined;
  }

  return {
    roles,
    rangeGroups,
    productLines,
    assignments,
    policies,
    ...createStoredLevels({ store, clock, roles, records, assignments, onStored }),

    staleMajor(id) {
      const assignment = live(id);
      const role = assignment && roles.get(assignment.role_id);
      // Only a higher major is reported: going from major 1 to 2 is, while 1 to 1 or 2 to 1 gives
      // undefined. So does an assignment that isn't live or whose role isn't loaded.
      if (!role || majorOf(role.version) <= majorOf(assignment.role_version)) return undefined;
      const versions = { from: assignment.role_version, to: role.version };
      return {
        reason: "role_major_upgraded",
        assignment_id: id,
        role_id: role.id,
        role_name: role.name.zh,
        ...versions,
      };
    },

    targetInRange(id, target) {
      const ranges = live(id)?.ranges;
      // An unknown id gets this answer too. A live assignment with an empty list goes on, because
      // an empty array is truthy, and `targetInRange` refuses it with the same code but another
      // reason.
      if (!ranges) return { ok: false, code: "unassigned_range", reason: "这个岗位已经撤销了，动不了店铺里的东西" };
      return targetInRange({
        ranges,
        target,
        productLine: (line) => resolveChain(line, (next) => productLines.get(next)),
      });
    },

    can(id, domain, op, request) {
      const assignment = live(id);
      if (!assignment) return false;
      // This is checked on the live assignment before the engine is asked, so an assignment
      // without ranges is refused whatever its compiled rows say.
      if (request.range === "assigned" && assignment.ranges.length === 0) return false;
      if (!engine.has(id)) {
        const role = roles.get(assignment.role_id);
        // Without a loaded role the assignment gets no rows. Registering a role clears the engine,
        // so the next question looks the role up again.
        engine.set(id, role ? compilePolicies(assignment, role) : []);
      }
      return engine.can(id, domain, op, request);
    },

    effectiveConfig(id, { connected } = {}) {
      const assignment = assignments.require(id);
      const { role_id, workspace_id } = assignment;
      // A list passed by the caller wins, even an empty one, because `??` gives way only to null
      // or undefined. With neither source, `channels` stays undefined.
      const channels = connected ?? options.connectedOf?.(workspace_id);
      return effectiveConfigOf(assignment, roles.require(role_id), policies.get(workspace_id), channels);
    },
  };
}

function randomAssignmentId(): string {
  // Ten random bytes make 20 hex digits, so an id is 24 characters long with its prefix.
  return `asg_${randomBytes(10).toString("hex")}`;
}
