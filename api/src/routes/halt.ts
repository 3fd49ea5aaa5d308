import { EVENT_SCHEMA_VERSION, HALT_SCOPES } from "@plenvaro/kernel";
import { z } from "zod";
import { ok } from "../gateway/envelopes.ts";
import type { GatewayDeps } from "../gateway/gateway-deps.ts";
import { requireServerOwner } from "../gateway/guards.ts";
import { body } from "../gateway/request-body.ts";
import { principalOf } from "../gateway/request-context.ts";
import { route, type Route, type RouteContext } from "../gateway/route.ts";

const haltBody = z.object({ scope: z.enum(HALT_SCOPES), on: z.boolean(), reason: z.string().max(500).optional() });

export function haltRoutes(): Route[] {
  return [
    route(
      {
        method: "put",
        path: "/v1/halt",
        operationId: "setHalt",
        summary: "拉下或松开急停（对整台服务器生效）",
        tag: "kernel",
        auth: "bearer",
        body: haltBody,
        returns: "{ changed, halt }",
      },
      setHalt,
    ),
  ];
}

async function setHalt(context: RouteContext, deps: GatewayDeps): Promise<Response> {
  requireServerOwner(context, deps);
  const { scope, on, reason } = await body(context, haltBody);
  const changed = deps.halt.set(scope, on, reason);
  // It holds in every brand, so every brand's log and stream are told.
  for (const workspace of changed ? deps.identity.listWorkspaces() : []) {
    deps.eventLog.append({
      schema_version: EVENT_SCHEMA_VERSION,
      workspace_id: workspace.id,
      type: "halt.changed",
      actor: { kind: "person", id: principalOf(context).person_id },
      correlation: { trace_id: context.get("rctx").trace_id },
      payload: { scope, on, ...(reason !== undefined && { reason }) },
    });
  }
  return ok(context, { changed, halt: deps.halt.state() });
}
