import type { AutonomyLevel, Mandate } from "@plenvaro/contracts";
import type { RoleDefinition } from "../documents/role-definition.ts";
import type { RangeRef } from "../ranges/range.ts";

/** One person's grant of one role in one brand. It is live until `revoked_at` is set, and never changes after that. */
export interface Assignment {
  id: string;
  person_id: string;
  workspace_id: string;
  role_id: string;
  /** The version of the role that was granted, or last reconfirmed. */
  role_version: string;
  /** The shops, accounts and markets that the holder looks after, those of `range_groups` included. */
  ranges: RangeRef[];
  /** Never empty. */
  range_groups?: string[];
  mandate_overrides?: MandateOverrides;
  /** By action id. */
  automation_state: Record<string, AutomationState>;
  granted_by: string;
  granted_at: string;
  revoked_at?: string;
  /** Who took the work over at the revocation. */
  handover_to?: string;
}

/** By action id. They can only tighten. */
export type MandateOverrides = Record<string, Pick<Mandate, "caps">>;

export interface AutomationState {
  level: AutonomyLevel;
  /** How people decided the action's cards. */
  adoption: { accepted: number; edited: number; rejected: number; since: string };
  last_change: { at: string; reason: string };
}

export interface AssignmentInput {
  person_id: string;
  workspace_id: string;
  role_id: string;
  granted_by: string;
  /** The version that the caller means to grant. Any other that is loaded is refused. */
  role_version?: string;
  ranges?: readonly RangeRef[];
  range_groups?: readonly string[];
  mandate_overrides?: MandateOverrides;
}

/** What is given replaces what is stored. */
export type AssignmentPatch = Pick<AssignmentInput, "ranges" | "range_groups" | "mandate_overrides">;

export interface AssignmentFilter {
  person_id?: string;
  role_id?: string;
  workspace_id?: string;
  include_revoked?: boolean;
}

/** The input's `ranges` hold the members of its groups already. */
export function buildAssignment(id: string, input: AssignmentInput, role: RoleDefinition, at: string): Assignment {
  const { person_id, workspace_id, granted_by, ranges = [], range_groups = [], mandate_overrides } = input;
  return {
    id,
    person_id,
    workspace_id,
    role_id: role.id,
    role_version: role.version,
    ranges: [...ranges],
    ...(range_groups.length > 0 && { range_groups: [...new Set(range_groups)] }),
    ...(mandate_overrides && { mandate_overrides: structuredClone(mandate_overrides) }),
    automation_state: initialStates(role, at, "assignment_created"),
    granted_by,
    granted_at: at,
  };
}

/** At the role's present version. Its new actions start afresh; those that it has lost take their record with them. */
export function carriedOver(assignment: Assignment, role: RoleDefinition, at: string): Assignment {
  const kept = Object.entries(assignment.automation_state).filter(([id]) =>
    role.actions.some((action) => action.id === id),
  );
  const automation_state = { ...initialStates(role, at, "reconfirmed"), ...Object.fromEntries(kept) };
  return { ...assignment, role_version: role.version, automation_state };
}

function initialStates({ automation }: RoleDefinition, at: string, reason: string): Record<string, AutomationState> {
  return Object.fromEntries(
    Object.entries(automation).map(([id, { initial }]) => [id, freshState(initial, at, reason)]),
  );
}

export function freshState(level: AutonomyLevel, at: string, reason: string): AutomationState {
  return { level, adoption: { accepted: 0, edited: 0, rejected: 0, since: at }, last_change: { at, reason } };
}
