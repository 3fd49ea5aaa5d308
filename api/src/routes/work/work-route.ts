import type { Actor } from "@plenvaro/contracts";
import { z, type output, type ZodType } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import type { GatewayDeps } from "../../gateway/gateway-deps.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { queryParams } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import { resolveActor } from "../../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteDeclaration } from "../../gateway/route.ts";

export type PortOf<Port> = (actor: Actor) => Promise<Port>;

export const Id = z.string().min(1).max(200);
export const Title = z.string().max(200);
export const Instant = z.iso.datetime({ offset: true });
/** A bare date is a day in the brand's time zone. */
export const DateOrInstant = z.union([Instant, z.iso.date()]);
export const Period = z.object({ start: DateOrInstant, end: DateOrInstant });

export const LONGEST_LIST = 200;

interface Declaration<Schema> extends Omit<RouteDeclaration, "tag" | "auth" | "body" | "params"> {
  body?: Schema;
  /** The descriptions of its query parameters, by name. */
  query?: Record<string, string>;
  status?: 201;
  /** Throws for a caller who has no right to the route. */
  guard?: (context: RouteContext, deps: GatewayDeps) => void;
}

interface WorkRequest<Port, Input> {
  port: Port;
  actor: Actor;
  /** The path's `:id`. Empty where it has none. */
  id: string;
  /** The checked body. */
  input: Input;
  context: RouteContext;
}

/**
 * Makes routes that hand the caller to a port of their brand. Work is its person's in every position, so a route needs
 * no assignment unless it says so. A run's token only reads: what is changed here counts as the person's own doing.
 */
export function workRoute<Port>(tag: string, portOf: PortOf<Port>) {
  return <Schema extends ZodType = z.ZodUndefined>(
    { query = {}, status, guard, ...declaration }: Declaration<Schema>,
    answer: (request: WorkRequest<Port, output<Schema>>) => unknown,
  ): Route => {
    return route({ tag, auth: "bearer", params: queryParams(query), ...declaration }, async (context, deps) => {
      if (declaration.method !== "get") refuseRuntimeToken(context);
      guard?.(context, deps);
      const actor = resolveActor(context, deps);
      const input = (declaration.body && (await body(context, declaration.body))) as output<Schema>;
      const id = context.req.param("id") ?? "";
      return ok(context, await answer({ port: await portOf(actor), actor, id, input, context }), status);
    });
  };
}
