import type { Actor } from "@plenvaro/contracts";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import { ApiError } from "./api-error.ts";
import type { GatewayDeps } from "./gateway-deps.ts";
import { liveAssignmentsOf, principalOf } from "./request-context.ts";
import type { AuthzRequirement, RouteContext } from "./route.ts";

/** The least that every position may do. */
export const READ_OWN_CARDS: AuthzRequirement = {
  domain: "approval",
  op: "read",
  range: "own",
  sensitivity: "internal",
};

/** Whether the person holds a live `common.owner` in the brand, whichever assignment they act for. */
export function holdsOwnerRole({ roles }: Pick<GatewayDeps, "roles">, holder: Actor): boolean {
  return liveAssignmentsOf(roles, holder).some(({ role_id }) => role_id === OWNER_ROLE_ID);
}

/** An agent's run has a token in a person's name, which must not pass for that person. */
export function refuseRuntimeToken(context: RouteContext): void {
  if (principalOf(context).kind === "runtime") throw new ApiError("forbidden", "这件事要人来做，AI 运行的凭据不行");
}

/** The caller is a person who owns the brand of their credential. */
export function requireBrandOwner(context: RouteContext, deps: Pick<GatewayDeps, "roles">): void {
  refuseRuntimeToken(context);
  if (!holdsOwnerRole(deps, principalOf(context))) throw new ApiError("forbidden", "只有这个品牌的所有者能做这件事");
}

/** For what holds for the whole server: the caller is a person who owns the startup brand. */
export function requireServerOwner(
  context: RouteContext,
  deps: Pick<GatewayDeps, "roles" | "startupWorkspaceId">,
): void {
  refuseRuntimeToken(context);
  const { person_id } = principalOf(context);
  if (!holdsOwnerRole(deps, { person_id, workspace_id: deps.startupWorkspaceId })) {
    throw new ApiError("forbidden", "只有这台服务器的主人能做这件事");
  }
}
