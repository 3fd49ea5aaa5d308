import type { Actor } from "@plenvaro/contracts";
import { ok } from "../../gateway/envelopes.ts";
import { READ_OWN_CARDS } from "../../gateway/guards.ts";
import { queryLimit, queryText } from "../../gateway/query-values.ts";
import { principalOf, resolveActor } from "../../gateway/request-context.ts";
import {
  route,
  type Route,
  type RouteContext,
  type RouteDeclaration,
  type RouteParameter,
} from "../../gateway/route.ts";

/** Who asks something of a card. */
export interface CardCaller {
  person_id: string;
  /** The request comes from an agent's run, not from the person. */
  is_runtime: boolean;
}

export interface PageQuery {
  limit?: number;
  /** The `next_cursor` of the page before. */
  cursor?: string;
}

export interface Page<Item> {
  items: Item[];
  /** Absent on the last page. A page that has one may be short. */
  next_cursor?: string;
}

const LARGEST_PAGE = 100;

export const PAGE_PARAMS = [
  queryParam("limit", `每页几条，最多 ${LARGEST_PAGE}`),
  queryParam("cursor", "上一页的 next_cursor"),
];

export function queryParam(name: string, description: string): RouteParameter {
  return { name, in: "query", description };
}

export function pageQueryOf(context: RouteContext): PageQuery {
  return { limit: queryLimit(context, LARGEST_PAGE), cursor: queryText(context, "cursor") };
}

export interface CardRequest<Port> {
  port: Port;
  caller: CardCaller;
  /** The path's `:id`. Empty where it has none. */
  id: string;
  context: RouteContext;
}

/**
 * Makes routes that hand the caller to a port of their brand. Unless it says otherwise, a route is open to every
 * assignment that may read its own cards: the rights to one card are the port's to check.
 */
export function cardRoutes<Port>(tag: string, portOf: (actor: Actor) => Promise<Port>) {
  return (
    declaration: Omit<RouteDeclaration, "tag" | "auth">,
    answer: (request: CardRequest<Port>) => unknown,
  ): Route =>
    route({ tag, auth: "bearer", assignment: true, authz: READ_OWN_CARDS, ...declaration }, async (context, deps) => {
      const { person_id, kind } = principalOf(context);
      const port = await portOf(resolveActor(context, deps));
      const caller = { person_id, is_runtime: kind === "runtime" };
      return ok(context, await answer({ port, caller, id: context.req.param("id") ?? "", context }));
    });
}
