/*
 * Lets a client follow or stop a run, and read or change the time limits that hold for the whole
 * server. Following starts from a matter, and the run_id in that answer is what stopping needs.
 * The run routes resolve the actor first and then ask for that actor's port, while the limits come
 * from one shared port.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ok } from "../gateway/envelopes.ts";
import { READ_OWN_CARDS, refuseRuntimeToken, requireServerOwner } from "../gateway/guards.ts";
import { body } from "../gateway/request-body.ts";
import { param, resolveActor } from "../gateway/request-context.ts";
import { route, type Route } from "../gateway/route.ts";

/** One tool call of a live run. */
export interface RunStep {
  text: string;
  status: "running" | "ok" | "error" | "blocked";
  reason?: string;
  /** Once it has ended. */
  seconds?: number;
}

export interface LiveRunView {
  run_id: string;
  started_at: string;
  steps: RunStep[];
  /** What the agent has said so far. */
  text?: string;
}

/** A run whose matter the actor may not see is not found. */
export interface RunsPort {
  /**
   * Undefined means that nothing is running for a matter the actor may see.
   */
  live(actor: Actor, matter_id: string): Promise<LiveRunView | undefined>;
  /** False when the run had ended already. */
  stop(actor: Actor, run_id: string, reason?: string): Promise<boolean>;
}

export interface RunTimeLimits {
  /** How long a run may go without a sign of progress. */
  idle_timeout_seconds: number;
  max_duration_seconds: number;
}

export interface RunLimitsPort {
  get(): RunTimeLimits;
  /** Gives what was stored: a value outside its range takes the default. */
  set(next: RunTimeLimits): RunTimeLimits;
}

const stopBody = z.object({ reason: z.string().trim().max(200).optional() });
/**
 * Both limits must be sent together. Ranges are not checked here: a number outside its range
 * passes, and set replaces it with the default.
 */
const limitsBody = z.object({ idle_timeout_seconds: z.number(), max_duration_seconds: z.number() });

export function runRoutes(portOf: (actor: Actor) => Promise<RunsPort>): Route[] {
  return [
    route(
      {
        method: "get",
        path: "/v1/matters/:id/live",
        operationId: "getLiveRun",
        summary: "这件事最新的一次运行正在做什么；没有在跑就是 null",
        tag: "run",
        auth: "bearer",
        params: [{ name: "id", in: "path", required: true, description: "这件事的 id" }],
        returns: "{ live: { run_id, started_at, steps, text? } | null }",
      },
      async (context, deps) => {
        const actor = resolveActor(context, deps);
        const live = await (await portOf(actor)).live(actor, param(context, "id"));
        // JSON leaves out keys that are undefined, so null keeps `live` in the reply when nothing
        // is running.
        return ok(context, { live: live ?? null });
      },
    ),
    route(
      {
        method: "post",
        path: "/v1/runs/:id/stop",
        operationId: "stopRun",
        summary: "停下一次运行；已经查到的留在这件事里，排队的话不再做",
        tag: "run",
        auth: "bearer",
        params: [{ name: "id", in: "path", required: true, description: "运行的 id" }],
        body: stopBody,
        returns: "{ stopped }",
      },
      async (context, deps) => {
        // Runs before the actor is resolved or the body is read, so a refused request never
        // reaches the port.
        refuseRuntimeToken(context);
        const actor = resolveActor(context, deps);
        const { reason } = await body(context, stopBody);
        // A run that had already ended gives { stopped: false } as a normal reply, so asking twice
        // is not an error.
        return ok(context, { stopped: await (await portOf(actor)).stop(actor, param(context, "id"), reason) });
      },
    ),
  ];
}

export function runLimitRoutes(limits: RunLimitsPort): Route[] {
  // Spread into both descriptions, so reading and writing the limits differ only in what each
  // adds.
  const shared = {
    path: "/v1/settings/run-limits",
    tag: "settings",
    auth: "bearer",
    assignment: true,
    authz: READ_OWN_CARDS,
    returns: "{ idle_timeout_seconds, max_duration_seconds }",
  } as const;
  return [
    route(
      { ...shared, method: "get", operationId: "getRunLimits", summary: "一次运行最久多久、多久没动静算卡住" },
      (context) => ok(context, limits.get()),
    ),
    route(
      {
        ...shared,
        method: "put",
        operationId: "putRunLimits",
        summary: "改运行时限（对整台服务器生效）",
        body: limitsBody,
      },
      async (context, deps) => {
        // The description shared with the read route does not set writing apart, so this call
        // does. It has to stay ahead of set, which changes the limits for everyone on the server.
        requireServerOwner(context, deps);
        // Replies with what set stored, which can differ from what was sent.
        return ok(context, limits.set(await body(context, limitsBody)));
      },
    ),
  ];
}
