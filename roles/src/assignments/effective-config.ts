import type { AutonomyLevel } from "@plenvaro/contracts";
import type { WorkspacePolicy } from "@plenvaro/contracts/team";
import type { AutomationSpec, RoleAction, RoleDefinition, Scope } from "../documents/role-definition.ts";
import { mandateInForce } from "../policy/mandates.ts";
import { scopesOf } from "../policy/policy-engine.ts";
import type { RangeRef } from "../ranges/range.ts";
import type { Assignment } from "./assignment.ts";

/** What one holder may do: the role, the brand's policy and the assignment taken together. */
export interface EffectiveConfig {
  assignment_id: string;
  person_id: string;
  workspace_id: string;
  role_id: string;
  scopes: Scope[];
  ranges: RangeRef[];
  actions: EffectiveAction[];
  /** By action id, for each of `actions`. */
  automation: Record<string, { level: AutonomyLevel; ceiling: AutonomyLevel }>;
  /** The brand's connected channels. Absent where nobody knows them. */
  connected?: string[];
}

/** Its `mandate` is the one in force. */
export interface EffectiveAction extends RoleAction {
  /** Whoever proposes it may not approve it. */
  separation_of_duties: boolean;
}

/** A revoked assignment has neither scopes nor actions. */
export function effectiveConfigOf(
  assignment: Assignment,
  role: RoleDefinition,
  policy: WorkspacePolicy,
  connected?: readonly string[],
): EffectiveConfig {
  const actions = assignment.revoked_at === undefined ? role.actions : [];
  return {
    assignment_id: assignment.id,
    person_id: assignment.person_id,
    workspace_id: assignment.workspace_id,
    role_id: role.id,
    scopes: scopesOf(assignment, role),
    ranges: assignment.ranges,
    actions: actions.map((action) => ({
      ...action,
      mandate: mandateInForce(action, policy, assignment.mandate_overrides),
      separation_of_duties: policy.separation_of_duties?.includes(action.id) ?? false,
    })),
    automation: Object.fromEntries(
      actions.map(({ id }) => [id, automationOf(role.automation[id], assignment.automation_state[id]?.level)]),
    ),
    ...(connected && { connected: [...connected] }),
  };
}

/** A ceiling that a later version of the role has lowered also holds for those who had been promoted. */
function automationOf(spec: AutomationSpec | undefined, reached: AutonomyLevel | undefined) {
  const ceiling = spec?.ceiling ?? "L1";
  const level = reached ?? spec?.initial ?? "L1";
  return { level: level > ceiling ? ceiling : level, ceiling };
}
