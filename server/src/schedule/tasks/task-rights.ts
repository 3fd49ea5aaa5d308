import { ApiError } from "@plenvaro/api";
import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { ScheduledTask, TaskEffect } from "@plenvaro/schedule/scheduling";
import type { Server } from "../../assembly/server.ts";
import type { Scheduling } from "../slots.ts";

/** They hold what was approved, and where a task stands with its card. Only the server writes them. */
const RESERVED_PARAMS: ReadonlySet<string> = new Set([
  "official",
  "awaiting_approval",
  "approved",
  "patrol_paused",
  "migrated_from",
  "target_matter_id",
  "target_kind",
  "gated_off",
  "default_time",
]);

export function ownOrShared(slots: Scheduling, task: ScheduledTask | undefined, actor: Actor, id: string) {
  if (task?.workspace_id !== actor.workspace_id) throw new ApiError("not_found", `定时任务不存在：${id}`);
  const shared = task.handler === undefined ? undefined : slots.sharedReportAccess?.(actor, task.handler);
  if (shared?.ok === false) throw new ApiError("forbidden", shared.message);
  if (!shared && task.owner !== actor.person_id) throw new ApiError("forbidden", "这条定时任务不是你的");
  return task;
}

/** What the handler declares, whatever the caller says. Refuses one that isn't open to people. */
export function effectOf({ features }: Server, handler: string | undefined): TaskEffect {
  if (handler === undefined) return "read_only";
  const handlers = new Map(features.flatMap((feature) => Object.entries(feature.handlers ?? {})));
  const effect = handlers.get(handler)?.openToPeople?.effect;
  if (effect === undefined)
    throw new ApiError("invalid_input", `这个处理器不能自己设定时：${handler}`, { details: { handler } });
  return effect;
}

/** A person's params in place of the earlier ones, with the reserved ones as they were. */
export function withOwnParams(earlier: JsonObject | undefined, given: JsonObject): JsonObject {
  return Object.fromEntries([
    ...Object.entries(given).filter(([name]) => !RESERVED_PARAMS.has(name)),
    ...Object.entries(earlier ?? {}).filter(([name]) => RESERVED_PARAMS.has(name)),
  ]);
}
