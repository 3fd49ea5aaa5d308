import type { DeckRange } from "@plenvaro/deck/blocks";
import type { CardFilter } from "@plenvaro/deck/cards";
import { ApiError } from "../../gateway/api-error.ts";
import { ok } from "../../gateway/envelopes.ts";
import { READ_OWN_CARDS } from "../../gateway/guards.ts";
import { queryChoice, queryText } from "../../gateway/query-values.ts";
import { principalOf, resolveActor } from "../../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteDeclaration } from "../../gateway/route.ts";
import { queryParam } from "../cards/card-requests.ts";
import type { DeskCaller } from "./workstation-port.ts";

// The words are spelled out here, since importing the library's own lists would load it at every start.

export const RANGE_PARAM = queryParam("range", "yesterday 或 last_7d；默认 last_7d");

export function rangeOf(context: RouteContext): DeckRange {
  return queryChoice(context, "range", ["yesterday", "last_7d"]) ?? "last_7d";
}

export function filtersOf(context: RouteContext): CardFilter {
  const waiting = queryText(context, "waiting");
  if (waiting !== undefined && waiting !== "customer_waiting" && waiting !== "nobody_waiting") {
    throw new ApiError("invalid_input", "waiting 只能是 customer_waiting 或 nobody_waiting");
  }
  return {
    waiting,
    source: queryChoice(context, "source", ["todo", "conversation", "system"]),
    position_id: queryText(context, "position_id"),
    kind: queryText(context, "kind"),
  };
}

interface DeskRequest {
  caller: DeskCaller;
  /** The path's `:id`. Empty where it has none. */
  id: string;
  context: RouteContext;
}

/** Unless it says otherwise, the route is open to every assignment that may read its own cards. */
export function deskRoute(
  declaration: Omit<RouteDeclaration, "tag" | "auth">,
  answer: (request: DeskRequest) => unknown,
): Route {
  return route({ tag: "workstation", auth: "bearer", authz: READ_OWN_CARDS, ...declaration }, async (context, deps) => {
    const caller = { ...resolveActor(context, deps), is_runtime: principalOf(context).kind === "runtime" };
    return ok(context, await answer({ caller, id: context.req.param("id") ?? "", context }));
  });
}
