import type { Actor } from "@plenvaro/contracts";
import { ok } from "../../gateway/envelopes.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { resolveActor } from "../../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteDeclaration } from "../../gateway/route.ts";
import type { AssistantPort } from "./assistant-port.ts";

export type AssistantPortOf = (actor: Actor) => Promise<AssistantPort>;

interface AssistantRequest {
  port: AssistantPort;
  actor: Actor;
  /** The path's `:id`. Empty where it has none. */
  id: string;
  context: RouteContext;
}

/**
 * Makes routes below /v1/assistant. The assistant is the person's and not a position's, so they need no assignment,
 * and neither a run nor a remote helper gets in.
 */
export function assistantRoute(portOf: AssistantPortOf) {
  return (
    declaration: Omit<RouteDeclaration, "tag" | "auth">,
    answer: (request: AssistantRequest) => unknown,
  ): Route => {
    const common = { tag: "assistant", auth: "bearer", humanOnly: "助理的对话和记忆只属于本人" } as const;
    return route({ ...common, ...declaration, path: `/v1/assistant${declaration.path}` }, async (context, deps) => {
      refuseRuntimeToken(context);
      const actor = resolveActor(context, deps);
      const result = await answer({ port: await portOf(actor), actor, id: context.req.param("id") ?? "", context });
      return result instanceof Response ? result : ok(context, result);
    });
  };
}
