/*
 * Switches one halt scope on or off and records the change in each workspace's event log. The
 * handler checks the owner, parses the body, remembers the scope's present state, sets the new one
 * and answers with the whole halt state. Whether events are written depends on comparing the state
 * before and after, not on the call having succeeded.
 */
import { EVENT_SCHEMA_VERSION, HALT_SCOPES } from "@plenvaro/kernel";
import { z } from "zod";
import { ApiError } from "../gateway/api-error.ts";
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
  // Comes before the body is read, so a caller who is refused never has input parsed.
  requireServerOwner(context, deps);
  const change = await body(context, haltBody);
  const { scope, on, reason } = change;
  // Read after the body has arrived: no await stands between here and the check in finally, so no
  // other request can change the state in between.
  const wasOn = deps.halt.state()[scope].on;
  try {
    return ok(context, { changed: deps.halt.set(scope, on, reason), halt: deps.halt.state() });
  } catch (cause) {
    const outcome = on ? "急停已经生效，但重启后不会保留" : "急停保持原样";
    throw new ApiError("backend_error", `急停文件写不了：${outcome}`, { cause });
  } finally {
    // Runs after a failed write too. If set throws but the scope went from off to on, the events
    // are appended before the error leaves; setting a scope that is already on appends nothing.
    if (deps.halt.state()[scope].on !== wasOn) announce(context, deps, change);
  }
}

/** The halt holds in every brand, so every brand's log and stream are told. */
function announce(context: RouteContext, deps: GatewayDeps, { scope, on, reason }: z.output<typeof haltBody>): void {
  for (const workspace of deps.identity.listWorkspaces()) {
    // Without a reason the payload has no such key at all, while an empty reason is kept.
    deps.eventLog.append({
      schema_version: EVENT_SCHEMA_VERSION,
      workspace_id: workspace.id,
      type: "halt.changed",
      actor: { kind: "person", id: principalOf(context).person_id },
      correlation: { trace_id: context.get("rctx").trace_id },
      payload: { scope, on, ...(reason !== undefined && { reason }) },
    });
  }
}
