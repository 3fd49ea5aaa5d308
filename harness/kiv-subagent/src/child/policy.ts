/*
 * Hands a parent's permissions down to a child in two steps: one reads them from the parent's
 * services into a plain record, the other appends them to a session as events. A field that is
 * undefined has nothing to hand down and writes no event.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-permission-presets";
import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { Session } from "@quorvane-ai/kiv-session";
import type {} from "@quorvane-ai/kiv-user-approval";

/** What a child may do: as much as its parent does unasked, since nobody can be asked for more. */
export interface DelegatedPolicyOverrides {
  readonly permissionPreset: string | undefined;
  readonly sandboxMode: SandboxMode | undefined;
  /**
   * Is "never" whenever the approval service is there, whatever policy the parent itself has.
   */
  readonly approvalPolicy: "never" | undefined;
}

export function captureDelegatedPolicyOverrides({ ctx, session }: Agent): DelegatedPolicyOverrides {
  // Each service is optional. Where one is missing, its field stays undefined and the child's
  // session gets no event for it.
  const preset = ctx.get("permissionPresets")?.current(session);
  return {
    // The other presets stand for asking a person.
    permissionPreset: preset === "auto" || preset === "danger-full-access" ? preset : undefined,
    sandboxMode: ctx.get("sandboxPolicy")?.overrideOf(session),
    approvalPolicy: ctx.get("approval") && "never",
  };
}

export function appendDelegatedPolicyOverrides(session: Session, overrides: DelegatedPolicyOverrides): void {
  const { sandboxMode: mode, approvalPolicy: policy, permissionPreset: preset } = overrides;
  if (mode !== undefined) session.append("sandbox/mode", { mode, source: "delegation" });
  if (policy !== undefined) session.append("approval/policy", { policy, source: "delegation" });
  if (preset !== undefined) session.append("permission/preset", { preset });
}
