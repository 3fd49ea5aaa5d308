import type { Actor } from "@plenvaro/contracts";
import { ok } from "../../gateway/envelopes.ts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { queryLimit, queryParams, queryText } from "../../gateway/query-values.ts";
import { resolveActor } from "../../gateway/request-context.ts";
import {
  type AuthzRequirement,
  route,
  type Route,
  type RouteContext,
  type RouteDeclaration,
} from "../../gateway/route.ts";

type KnowledgeDeclaration = Omit<RouteDeclaration, "tag" | "auth" | "params"> & {
  query?: Record<string, string>;
  status?: 201;
};

type KnowledgeRoute<Port> = (
  declaration: KnowledgeDeclaration,
  answer: (port: Port, actor: Actor, context: RouteContext) => unknown,
) => Route;

const READ_KNOWLEDGE: AuthzRequirement = {
  domain: "knowledge",
  op: "read",
  range: "workspace",
  sensitivity: "internal",
};
const DEFAULT_PAGE = 100;
const LARGEST_PAGE = 500;

export const PAGE_QUERY = { cursor: "上一页的 next_cursor", limit: `一页最多几条，不超过 ${LARGEST_PAGE}` };

/** Makes routes for positions that read the brand's knowledge. Only a person changes anything through them. */
export function knowledgeRouteOn<Port>(portOf: (actor: Actor) => Promise<Port>): KnowledgeRoute<Port> {
  return ({ query = {}, status, ...declaration }, answer) =>
    route(
      { tag: "knowledge", auth: "bearer", authz: READ_KNOWLEDGE, params: queryParams(query), ...declaration },
      async (context, deps) => {
        // With its person's token a run could put its own words in force.
        if (declaration.method !== "get") refuseRuntimeToken(context);
        const actor = resolveActor(context, deps);
        return ok(context, await answer(await portOf(actor), actor, context), status);
      },
    );
}

/** The page that the query asks for, of a list that goes on after an id. */
export function pageOf<Item extends { id: string }>(
  context: RouteContext,
  read: (page: { after?: string; limit: number }) => Item[],
): { items: Item[]; next_cursor?: string } {
  const limit = queryLimit(context, LARGEST_PAGE) ?? DEFAULT_PAGE;
  const found = read({ after: queryText(context, "cursor"), limit: limit + 1 });
  const items = found.slice(0, limit);
  return found.length > limit ? { items, next_cursor: items.at(-1)?.id } : { items };
}
