import { resolveMandate, tighter, type JsonValue, type Mandate } from "@plenvaro/contracts";
import type { WorkspacePolicy } from "@plenvaro/contracts/team";
import type { MandateOverrides } from "../assignments/assignment.ts";
import type { RoleAction, RoleDefinition } from "../documents/role-definition.ts";
import { RoleError } from "../role-error.ts";

/** The role's mandate for an action, as the brand's policy has changed it and an assignment has narrowed it. */
export function mandateInForce(action: RoleAction, policy: WorkspacePolicy, overrides: MandateOverrides = {}): Mandate {
  const mandate = resolveMandate(action.mandate, own(policy.mandates, action.id), own(overrides, action.id));
  for (const [name, bound] of Object.entries(policy.global_caps)) {
    if (Object.hasOwn(mandate.caps, name)) mandate.caps[name] = tighter(mandate.caps[name], bound);
  }
  return mandate;
}

/** Refuses overrides that would allow a holder more than the role does under the brand's policy. */
export function assertOnlyTightens(overrides: MandateOverrides, role: RoleDefinition, policy: WorkspacePolicy): void {
  for (const action of role.actions) {
    const { caps } = mandateInForce(action, policy);
    for (const [name, value] of Object.entries(own(overrides, action.id)?.caps ?? {})) {
      const inForce = own(caps, name);
      if (tighterOrEqual(inForce, value)) continue;
      throw new RoleError(
        "invalid_input",
        `额度只能收紧，不能放宽：${action.id} 的 ${name} 现在是 ${JSON.stringify(inForce)}，给的是 ${JSON.stringify(value)}`,
      );
    }
  }
}

/** A boolean cap is a restriction that is switched on, and a list names what is allowed. */
export function tighterOrEqual(base: JsonValue | undefined, next: JsonValue): boolean {
  if (base === undefined) return true;
  if (typeof base === "number" && typeof next === "number") return next <= base;
  if (typeof base === "boolean" && typeof next === "boolean") return next || !base;
  if (Array.isArray(base) && Array.isArray(next)) return next.every((member) => base.includes(member));
  return JSON.stringify(base) === JSON.stringify(next);
}

function own<Value>(record: Record<string, Value>, key: string): Value | undefined {
  return Object.hasOwn(record, key) ? record[key] : undefined;
}
