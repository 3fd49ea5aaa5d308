import { ApiError, type AssignmentView } from "@plenvaro/api";
import type { Mandate } from "@plenvaro/contracts";
import { type Assignment, type MandateOverrides, type RangeRef } from "@plenvaro/roles";
import type { Acting, OrgContext } from "../org-context.ts";
import { assignmentViewOf, requireAssignment } from "./assignment-view.ts";

/** What is left out stays. Given overrides replace all the stored ones. */
export interface AssignmentPatch {
  ranges?: readonly RangeRef[];
  range_groups?: readonly string[];
  mandate_overrides?: Record<string, { caps?: Mandate["caps"] }>;
}

export interface AssignmentOperations {
  viewOf(assignment: Assignment): AssignmentView;
  /** The live ones of the brand, or of one person in it. */
  assignmentViews(filter?: { person_id?: string }): AssignmentView[];
  updateAssignment(by: Acting, id: string, patch: AssignmentPatch): AssignmentView;
  /** Carries it over to the version of its role that is loaded now. */
  reconfirmAssignment(by: Acting, id: string): AssignmentView;
  /** Never the brand's last live `common.owner`. */
  revokeAssignment(by: Acting, id: string, input?: { handover_to?: string }): AssignmentView;
  /** Everything that the person holds in the brand, or nothing when that would leave it without an owner. */
  revokeAll(by: Acting, person_id: string, input?: { handover_to?: string }): Assignment[];
  /** The `conflict` that `revokeAll` would give, for whoever has to know before their first step. */
  assertNotLastOwner(person_id: string): void;
}

export function assignmentOperations(context: OrgContext): AssignmentOperations {
  const { brand, chart, emit } = context;
  const { assignments } = brand.server.roles;
  const viewOf = (assignment: Assignment) => assignmentViewOf(context, assignment);

  function assertOwnerRemains(goes: (owner: Assignment) => boolean): void {
    const owners = chart.owners();
    if (owners.length === 0 || !owners.every(goes)) return;
    throw new ApiError("conflict", "这是最后一位负责人，先在「公司」页转交给别人，再卸下自己的");
  }

  const assertNotLastOwner = (person_id: string) => assertOwnerRemains((owner) => owner.person_id === person_id);

  function revoke(by: Acting, id: string, handover_to: string | undefined): Assignment {
    const revoked = assignments.revoke(id, { handover_to });
    emit(by, "assignment.revoked", { assignment_id: id, person_id: revoked.person_id, role_id: revoked.role_id });
    return revoked;
  }

  return {
    viewOf,
    assertNotLastOwner,
    assignmentViews: (filter) => assignments.listByWorkspace(brand.id, filter).map(viewOf),

    updateAssignment(by, id, { ranges, range_groups, mandate_overrides }) {
      requireAssignment(brand, id);
      const updated = assignments.update(id, {
        ...(ranges && { ranges }),
        ...(range_groups && { range_groups }),
        ...(mandate_overrides && { mandate_overrides: capsOnly(mandate_overrides) }),
      });
      emit(by, "assignment.updated", { assignment_id: id, ranges: updated.ranges.map((range) => ({ ...range })) });
      return viewOf(updated);
    },

    reconfirmAssignment(by, id) {
      requireAssignment(brand, id);
      const change = assignments.reconfirm(id);
      if (change) emit(by, "assignment.reconfirmed", { assignment_id: id, from: change.from, to: change.to });
      return viewOf(assignments.require(id));
    },

    revokeAssignment(by, id, { handover_to } = {}) {
      requireAssignment(brand, id);
      assertOwnerRemains((owner) => owner.id === id);
      if (handover_to !== undefined && !chart.memberIds().includes(handover_to)) {
        throw new ApiError("invalid_input", "接手的得是工作区里还在的人");
      }
      return viewOf(revoke(by, id, handover_to));
    },

    revokeAll(by, person_id, { handover_to } = {}) {
      assertNotLastOwner(person_id);
      return chart.activeAssignments(person_id).map(({ id }) => revoke(by, id, handover_to));
    },
  };
}

function capsOnly(overrides: NonNullable<AssignmentPatch["mandate_overrides"]>): MandateOverrides {
  return Object.fromEntries(
    Object.entries(overrides).map(([action_id, { caps }]) => [action_id, { caps: { ...caps } }]),
  );
}
