import type { AutonomyLevel, Mandate } from "@plenvaro/contracts";
import type { RangeRef } from "@plenvaro/data";
import type { RoleDefinition } from "../documents/role-definition.ts";

export type { RangeRef };

/** One person's grant of one role in one brand. It is live until `revoked_at` is set, and never changes after that. */
export interface Assignment {
  id: string;
  person_id: string;
  workspace_id: string;
  role_id: string;
  /** The version of the role that was granted. */
  role_version: string;
  /** The shops, accounts and markets that the holder looks after. */
  ranges: RangeRef[];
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
  mandate_overrides?: MandateOverrides;
}

export interface AssignmentFilter {
  person_id?: string;
  role_id?: string;
  workspace_id?: string;
  include_revoked?: boolean;
}

export function buildAssignment(id: string, input: AssignmentInput, role: RoleDefinition, at: string): Assignment {
  const { person_id, workspace_id, granted_by, ranges = [], mandate_overrides } = input;
  const states = Object.entries(role.automation).map(([action, { initial }]) => [action, freshState(initial, at)]);
  return {
    id,
    person_id,
    workspace_id,
    role_id: role.id,
    role_version: role.version,
    ranges: distinctRanges(ranges),
    ...(mandate_overrides && { mandate_overrides: structuredClone(mandate_overrides) }),
    automation_state: Object.fromEntries(states),
    granted_by,
    granted_at: at,
  };
}

function freshState(level: AutonomyLevel, at: string): AutomationState {
  return {
    level,
    adoption: { accepted: 0, edited: 0, rejected: 0, since: at },
    last_change: { at, reason: "assignment_created" },
  };
}

function distinctRanges(ranges: readonly RangeRef[]): RangeRef[] {
  return [...new Map(ranges.map(({ kind, id }) => [`${kind}:${id}`, { kind, id }])).values()];
}
