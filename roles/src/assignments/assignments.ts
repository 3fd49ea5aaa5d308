/*
 * Grants roles to people and changes, reconfirms or revokes those grants. Every write first checks
 * its input against the loaded roles, the workspace's policies and its range groups, then stores a
 * new object and reports it through `onStored`. Stored assignments are frozen and shared, so
 * changes are made on copies. Once revoked, an assignment can still be read but refuses every
 * further change.
 */
import { baseRoleId } from "@plenvaro/contracts/team";
import type { Clock } from "@plenvaro/core";
import type { LoadedRoles } from "../documents/loaded-roles.ts";
import type { PositionDuty } from "../documents/position.ts";
import { assertOnlyTightens } from "../policy/mandates.ts";
import type { WorkspacePolicies } from "../policy/workspace-policies.ts";
import type { ProductLines } from "../ranges/product-lines.ts";
import { expandRanges, type RangeGroups } from "../ranges/range-groups.ts";
import { rangesWithout, type RangeRef } from "../ranges/range.ts";
import { RoleError } from "../role-error.ts";
import type { AssignmentRecords } from "./assignment-records.ts";
import {
  buildAssignment,
  carriedOver,
  type Assignment,
  type AssignmentFilter,
  type AssignmentInput,
  type AssignmentPatch,
} from "./assignment.ts";

export interface Reconfirmation extends Pick<Assignment, "person_id" | "workspace_id" | "role_id"> {
  assignment_id: string;
  kind: "reconfirmed";
  /** Versions of the role. */
  from: string;
  to: string;
  via: "person";
}

/** Lists are oldest first, and leave out what is revoked unless the filter includes it. */
export interface Assignments {
  create(input: AssignmentInput): Assignment;
  /** Grants a position's default duties and those in `include`: all of them, or none. */
  applyPosition(
    position: { id: string; roles: readonly PositionDuty[] },
    person_id: string,
    workspace_id: string,
    ranges: readonly RangeRef[],
    options: { granted_by: string; include?: readonly string[] },
  ): Assignment[];
  update(id: string, patch: AssignmentPatch): Assignment;
  /** Carries it over to the loaded version of its role. Nothing when it is there already. */
  reconfirm(id: string): Reconfirmation | undefined;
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
  rangeGroups: RangeGroups;
  productLines: ProductLines;
  clock: Clock;
  /**
   * Called only after the input has passed its checks, with the same time that becomes
   * `granted_at`.
   */
  newId: (input: AssignmentInput, at: string) => string;
  onStored: (assignment: Assignment) => void;
}

export function createAssignments(options: AssignmentsOptions): Assignments {
  const { records, roles, policies, rangeGroups, productLines, clock, newId, onStored } = options;

  // Stores before it notifies, so a failed write reaches no listener. `applyPosition` can't use
  // this, as it writes several at once.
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

  // Checks only what the caller passes in; ranges and groups that are already stored are not
  // looked up again. Of the ranges, only product lines have a register here to be checked against.
  function requireRanges(workspace_id: string, { ranges = [], range_groups = [] }: AssignmentPatch): void {
    for (const id of range_groups) rangeGroups.require(id, workspace_id);
    for (const { kind, id } of ranges) if (kind === "product_line") productLines.require(id, workspace_id);
  }

  // Checks and assembles a grant without storing it. That lets `applyPosition` find a bad duty
  // before any of them is written.
  function build(input: AssignmentInput): Assignment {
    const { workspace_id, mandate_overrides } = input;
    const role = roles.require(input.role_id, workspace_id);
    // Without a version the caller accepts the loaded one. With one, it must match exactly: a
    // caller who saw 1.0 can't end up granting 1.1.
    const { role_version = role.version } = input;
    if (role_version !== role.version) {
      throw new RoleError("conflict", `role ${role.id} is loaded at ${role.version}, cannot grant ${role_version}`);
    }
    if (mandate_overrides) assertOnlyTightens(mandate_overrides, role, policies.get(workspace_id));
    requireRanges(workspace_id, input);
    // Groups are resolved to their members here, because `buildAssignment` copies the ranges as
    // they come.
    const ranges = expandRanges(input.ranges ?? [], input.range_groups, rangeGroups);
    const at = clock.now();
    return buildAssignment(newId(input, at), { ...input, ranges }, role, at);
  }

  return {
    create: (input) => save(build(input)),

    applyPosition(position, person_id, workspace_id, ranges, { granted_by, include = [] }) {
      const granted = chosenDuties(position, include).map((role_id) => {
        if (!roles.get(role_id, workspace_id)) {
          throw new RoleError("not_found", `role definition ${role_id} is not loaded; cannot record role_version`);
        }
        return build({ person_id, workspace_id, role_id, ranges, granted_by });
      });
      // `map` has built every grant by now, so an invalid duty has already thrown. Listeners are
      // told only after the transaction has succeeded, so they don't hear of a grant that was
      // rolled back.
      records.putAll(granted);
      granted.forEach((assignment) => onStored(assignment));
      return granted;
    },

    update(id, patch) {
      // `range_groups` is taken out of the copy, so that an emptied list removes the field. Left
      // in, the spread below would bring the old groups back.
      const { range_groups: held = [], ...assignment } = assertLive(requireAssignment(id));
      const { workspace_id, role_id } = assignment;
      const { mandate_overrides, range_groups = held } = patch;
      // Overrides that are given replace the stored ones as a whole; if the patch has none, the
      // spread below keeps those that are stored.
      if (mandate_overrides) assertOnlyTightens(mandate_overrides, roles.require(role_id), policies.get(workspace_id));
      requireRanges(workspace_id, patch);
      // With g1 and g2 held and a patch of only g2, g1 is dropped. If the patch doesn't mention
      // groups, nothing is.
      const dropped = held.filter((group) => !range_groups.includes(group));
      // Stored ranges don't record which group they came from, so the members of dropped groups
      // are subtracted first. The groups that remain are expanded afterwards, which brings back a
      // member that g1 shared with g2.
      const own = rangesWithout(patch.ranges ?? assignment.ranges, expandRanges([], dropped, rangeGroups));
      return save({
        ...assignment,
        ranges: expandRanges(own, range_groups, rangeGroups),
        ...(range_groups.length > 0 && { range_groups: [...new Set(range_groups)] }),
        ...(mandate_overrides && { mandate_overrides: structuredClone(mandate_overrides) }),
      });
    },

    reconfirm(id) {
      const assignment = requireAssignment(id);
      const { person_id, workspace_id, role_id, role_version: from, revoked_at } = assignment;
      if (revoked_at !== undefined) throw new RoleError("conflict", `这条分配在 ${revoked_at} 撤销了，不能再确认`);
      const role = roles.require(role_id);
      // Already at the loaded version: nothing is written and no listener is called.
      if (from === role.version) return undefined;
      // Actions that the role still has keep their level and adoption counts, so reconfirming
      // doesn't reset what people have decided so far.
      const { role_version: to } = save(carriedOver(assignment, role, clock.now()));
      return { assignment_id: id, person_id, workspace_id, role_id, kind: "reconfirmed", from, to, via: "person" };
    },

    revoke(id, { handover_to } = {}) {
      const assignment = requireAssignment(id);
      // A second revocation is refused, so the first time and handover stay on record.
      if (assignment.revoked_at !== undefined) {
        throw new RoleError("conflict", `assignment ${id} is already revoked at ${assignment.revoked_at}`);
      }
      return save({ ...assignment, revoked_at: clock.now(), ...(handover_to !== undefined && { handover_to }) });
    },

    get: (id) => records.get(id),
    require: requireAssignment,
    // The argument is spread last and wins over a `person_id` in the filter. The next two work the
    // same way.
    listByPerson: (person_id, filter) => records.list({ ...filter, person_id }),
    listByWorkspace: (workspace_id, filter) => records.list({ ...filter, workspace_id }),
    listByRole: (role_id, filter) => records.list({ ...filter, role_id }),
    // A copy has a role id of its own, which the stored column can't match to its base. So the
    // list is read by the other filters and narrowed here.
    listByBaseRole: (role_id, filter = {}) =>
      records.list(filter).filter((held) => held.role_id === role_id || baseRoleId(held.role_id) === role_id),
  };
}

/**
 * Returns its argument, so that a lookup can be wrapped in it.
 */
export function assertLive(assignment: Assignment): Assignment {
  const { id, revoked_at } = assignment;
  if (revoked_at !== undefined) throw new RoleError("conflict", `分配 ${id} 已在 ${revoked_at} 撤销，不能再改`);
  return assignment;
}

/**
 * Picks role ids in the position's order, each duty once. With a as default and b and c optional,
 * including c, a and c again gives a and c.
 */
function chosenDuties(position: { id: string; roles: readonly PositionDuty[] }, include: readonly string[]): string[] {
  // An unknown id is an error and not skipped, or the caller would believe that the role had been
  // granted.
  const foreign = include.filter((id) => !position.roles.some(({ role }) => role === id));
  if (foreign.length > 0) {
    throw new RoleError("invalid_input", `position ${position.id} does not offer role(s): ${foreign.join(", ")}`);
  }
  return position.roles.filter((duty) => duty.default || include.includes(duty.role)).map(({ role }) => role);
}
