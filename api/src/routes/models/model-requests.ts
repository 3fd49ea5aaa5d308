import type { Actor } from "@plenvaro/contracts";
import { ok } from "../../gateway/envelopes.ts";
import type { GatewayDeps } from "../../gateway/gateway-deps.ts";
import { resolveActor } from "../../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteDeclaration } from "../../gateway/route.ts";

interface ModelRequest<Port> {
  port: Port;
  actor: Actor;
  /** The path's `:id`. Empty where it has none. */
  id: string;
  context: RouteContext;
}

type Declaration = Omit<RouteDeclaration, "tag" | "auth" | "method" | "path">;

/** Makes routes below `root` that hand a port to whoever gets past `guard`. Nothing is loaded for the others. */
export function guardedRoutes<Port>(
  root: string,
  portOf: (actor: Actor) => Promise<Port>,
  guard?: (context: RouteContext, deps: GatewayDeps) => void,
) {
  return (
    method: RouteDeclaration["method"],
    path: string,
    declaration: Declaration,
    answer: (request: ModelRequest<Port>) => unknown,
  ): Route =>
    route({ method, path: root + path, tag: "models", auth: "bearer", ...declaration }, async (context, deps) => {
      guard?.(context, deps);
      const actor = resolveActor(context, deps);
      const port = await portOf(actor);
      return ok(context, await answer({ port, actor, id: context.req.param("id") ?? "", context }));
    });
}
