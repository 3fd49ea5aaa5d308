/*
 * Answers two status questions: how the server and its modules stand, and how much work is in
 * progress. The health reply is put together from the halt state, the module list and optional
 * facts about the running instance, while the activity reply passes on what deps.activity returns.
 */
import { ok } from "../gateway/envelopes.ts";
import type { GatewayDeps } from "../gateway/gateway-deps.ts";
import { READ_OWN_CARDS } from "../gateway/guards.ts";
import { route, type Route } from "../gateway/route.ts";

export function healthRoutes(): Route[] {
  return [
    route(
      {
        method: "get",
        path: "/v1/health",
        operationId: "health",
        summary: "模块健康 + 急停状态",
        tag: "kernel",
        auth: "public",
        returns: "{ status, at, version, pid, port?, halt, reconcile?, modules }",
      },
      (context, deps) => ok(context, healthOf(deps)),
    ),
    route(
      {
        method: "get",
        path: "/v1/activity",
        operationId: "getActivity",
        summary: "所有品牌里有多少岗位 AI 正在干活（只有数量）",
        tag: "work",
        auth: "bearer",
        assignment: true,
        authz: READ_OWN_CARDS,
        returns: "ActivityView",
      },
      (context, deps) => ok(context, deps.activity()),
    ),
  ];
}

function healthOf(deps: GatewayDeps): object {
  const halt = deps.halt.state();
  const modules = deps.modules.health();
  // instance is optional and may leave out either field: pid then falls back to this process,
  // while port stays undefined.
  const { pid = process.pid, port } = deps.options.instance?.() ?? {};
  const isHalted = Object.values(halt).some(({ on }) => on);
  const isDegraded = modules.some(({ state }) => state !== "active");
  // A halt outranks a module problem: with one scope on and one module not active, the status is
  // "halted", and the module's trouble shows only in modules.
  return {
    status: isHalted ? "halted" : isDegraded ? "degraded" : "ok",
    at: deps.clock.now(),
    version: deps.options.version ?? "0.0.0",
    pid,
    port,
    halt,
    reconcile: deps.reconcile?.(),
    modules,
  };
}
