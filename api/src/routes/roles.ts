/*
 * Lists the available roles through a single read-only route. The caller is resolved from the
 * request and handed to the port, since the number of holders is counted within the caller's
 * brand.
 */
import type { Actor } from "@plenvaro/contracts";
import { ok } from "../gateway/envelopes.ts";
import { resolveActor } from "../gateway/request-context.ts";
import { route, type Route } from "../gateway/route.ts";

export interface RolesPort {
  list(actor: Actor): RoleView[];
}

export interface RoleView {
  id: string;
  version: string;
  name: { zh: string; en: string };
  description: string;
  domain: string;
  status?: string;
  scopes: { domain: string; ops: readonly string[]; range: string; max_sensitivity: string }[];
  actions: { id: string; risk_class: string; route_to: string }[];
  /** How many people hold it in the caller's brand. */
  holders: number;
}

/**
 * Takes one port for all callers instead of one per actor, which is why list needs the actor on
 * each call.
 */
export function roleRoutes(port: RolesPort): Route[] {
  return [
    route(
      {
        method: "get",
        path: "/v1/roles",
        operationId: "listRoles",
        summary: "有哪些职责，各能动什么，这个品牌里有几个人在做",
        tag: "role",
        auth: "bearer",
        returns: "[{ id, version, name, description, domain, status?, scopes, actions, holders }]",
      },
      (context, deps) => ok(context, port.list(resolveActor(context, deps))),
    ),
  ];
}
