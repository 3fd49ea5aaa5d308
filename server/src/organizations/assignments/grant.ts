import { isDeepStrictEqual } from "node:util";
import { ApiError, type AssignInput, type AssignmentView } from "@plenvaro/api";
import { MEMBER_ROLE_ID, rangeKey, type Assignment, type MandateOverrides, type RangeRef } from "@plenvaro/roles";
import type { Acting, OrgContext } from "../org-context.ts";
import { assignmentViewOf, requireAssignment } from "./assignment-view.ts";

interface Grantee {
  /** A current member of the brand. */
  person_id: string;
  granted_by: string;
  ranges?: readonly RangeRef[];
  range_groups?: readonly string[];
}

export interface Grant extends Grantee {
  roleIds: readonly string[];
  /** Where the assignments are placed. `common.member` never is. */
  position_id?: string;
  /** For a grant of one role. */
  mandate_overrides?: MandateOverrides;
}

export interface PositionGrant extends Grantee {
  position_id: string;
  /** Optional duties, on top of the default ones. */
  include?: readonly string[];
}

export interface GrantOperations {
  /**
   * One live assignment for each role, in the given order. One that the person holds already on the same terms is
   * given back and not granted twice, so a grant can be repeated after a crash.
   */
  grant(input: Grant): Assignment[];
  /** Grants a position's default duties and `common.member`. */
  grantPosition(input: PositionGrant): Assignment[];
  /** Either of the two, as an owner asks for it. */
  assign(by: Acting, input: AssignInput): AssignmentView[];
  /** Counts a live assignment for this position from now on. */
  place(assignment_id: string, position_id: string): void;
}

export function grantOperations(context: OrgContext): GrantOperations {
  const { brand, chart, store, emit } = context;
  const { assignments } = brand.server.roles;

  function grant(input: Grant): Assignment[] {
    const { person_id, granted_by, ranges = [], range_groups = [], mandate_overrides } = input;
    if (!chart.memberIds().includes(person_id)) throw new ApiError("not_found", `工作区里没有这个人：${person_id}`);
    const position = input.position_id === undefined ? undefined : chart.requirePosition(input.position_id);
    const roleIds = new Set(input.roleIds.map((role_id) => chart.requireRole(role_id).id));
    if (mandate_overrides && roleIds.size > 1) throw new ApiError("invalid_input", "收紧额度要一次只分一条职责");
    const held = chart.activeAssignments(person_id);

    return [...roleIds].map((role_id) => {
      const position_id = role_id === MEMBER_ROLE_ID ? undefined : position?.id;
      const existing = held.find((one) => one.role_id === role_id && servesAs(one, input, position_id));
      const assignment =
        existing ??
        assignments.create({
          person_id,
          workspace_id: brand.id,
          role_id,
          granted_by,
          ranges,
          range_groups,
          mandate_overrides,
        });
      if (position_id !== undefined) store.placements.set(assignment.id, position_id);
      if (existing) return existing;
      const payload = { assignment_id: assignment.id, person_id, role_id, ...(position_id && { position_id }) };
      emit({ person_id: granted_by }, "assignment.granted", payload);
      return assignment;
    });
  }

  /** Whether a held assignment of the role is what the grant would make. A loose one can still be placed. */
  function servesAs(held: Assignment, wanted: Grant, position_id: string | undefined): boolean {
    if (held.role_id === MEMBER_ROLE_ID) return true;
    const placed = store.placements.get(held.id);
    if (placed !== undefined && position_id !== undefined && placed !== position_id) return false;
    const groups = wanted.range_groups ?? [];
    const members = groups.flatMap((id) => brand.server.roles.rangeGroups.get(id)?.members ?? []);
    return (
      isDeepStrictEqual(keysOf(held.ranges), keysOf([...(wanted.ranges ?? []), ...members])) &&
      isDeepStrictEqual(new Set(held.range_groups), new Set(groups)) &&
      isDeepStrictEqual(held.mandate_overrides ?? {}, wanted.mandate_overrides ?? {})
    );
  }

  function grantPosition({ include = [], ...input }: PositionGrant): Assignment[] {
    const position = chart.requirePosition(input.position_id);
    const unknown = include.filter((role_id) => !position.roles.some(({ role }) => role === role_id));
    if (unknown.length > 0) {
      throw new ApiError("invalid_input", `position ${position.id} does not offer role(s): ${unknown.join(", ")}`);
    }
    const chosen = position.roles.filter((duty) => duty.default === true || include.includes(duty.role));
    return grant({ ...input, roleIds: [...chosen.map(({ role }) => role), MEMBER_ROLE_ID] });
  }

  return {
    grant,
    grantPosition,

    assign({ person_id: granted_by }, input) {
      const granted =
        input.role_id === undefined
          ? grantPosition({ ...input, granted_by })
          : grant({ ...input, granted_by, roleIds: [input.role_id] });
      return granted.map((assignment) => assignmentViewOf(context, assignment));
    },

    place(assignment_id, position_id) {
      const position = chart.requirePosition(position_id);
      const { role_id } = requireAssignment(brand, assignment_id);
      if (role_id !== MEMBER_ROLE_ID) store.placements.set(assignment_id, position.id);
    },
  };
}

function keysOf(ranges: readonly RangeRef[]): Set<string> {
  return new Set(ranges.map(rangeKey));
}
