import type { Actor } from "@plenvaro/contracts";
import { ok } from "../../gateway/envelopes.ts";
import type { GatewayDeps } from "../../gateway/gateway-deps.ts";
import { principalOf } from "../../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteDeclaration } from "../../gateway/route.ts";

/** Throws for a caller who may not go on. */
export type Guard = (context: RouteContext, deps: GatewayDeps) => void;

/** A route about the link to the cloud. It is the person's own affair, so it names no assignment. */
export function cloudRoute(
  declaration: Omit<RouteDeclaration, "auth" | "tag">,
  guards: readonly Guard[],
  answer: (caller: Actor, context: RouteContext) => unknown,
): Route {
  return route({ ...declaration, auth: "bearer", tag: "cloud" }, async (context, deps) => {
    for (const guard of guards) guard(context, deps);
    const { person_id, workspace_id } = principalOf(context);
    return ok(context, await answer({ person_id, workspace_id }, context));
  });
}
