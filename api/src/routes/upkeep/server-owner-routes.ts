import type { Actor } from "@plenvaro/contracts";
import { ok } from "../../gateway/envelopes.ts";
import { requireServerOwner } from "../../gateway/guards.ts";
import { resolveActor } from "../../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteDeclaration } from "../../gateway/route.ts";

/** A route about the server as a whole, which only the owner of its first brand may call. */
export function forServerOwner(
  declaration: Omit<RouteDeclaration, "auth" | "assignment">,
  answer: (context: RouteContext, actor: Actor) => unknown,
): Route {
  return route({ ...declaration, auth: "bearer", assignment: true }, async (context, deps) => {
    requireServerOwner(context, deps);
    return ok(context, await answer(context, resolveActor(context, deps)));
  });
}
