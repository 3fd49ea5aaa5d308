import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { forServerOwner } from "./server-owner-routes.ts";

export interface UpdateBusyItem {
  /** "output": an agent's run. "scheduled": a task that runs or is due soon. "background": upkeep that runs. */
  kind: "output" | "scheduled" | "background";
  title: string;
}

export type UpdateBusyCounts = Record<UpdateBusyItem["kind"], number>;

export interface UpdateReadinessView {
  idle: boolean;
  counts: UpdateBusyCounts;
  /** Only the first few. */
  items: UpdateBusyItem[];
}

export interface UpdateResumeSummary {
  at: string;
  runs: number;
  failed: number;
  reran: number;
  caught_up: number;
}

export interface UpdatePausePort {
  readiness(): Promise<UpdateReadinessView>;
  /** Gives what was busy just before. */
  pause(input: { to?: string }): Promise<{ paused: UpdateBusyCounts }>;
  resume(): Promise<UpdateResumeSummary>;
}

const PauseBody = z.object({ to: z.string().max(100).optional() });
const tag = "settings";

/** Readiness names the work of every brand, so it too is for the server's owner. */
export function updatePauseRoutes(port: UpdatePausePort): Route[] {
  return [
    forServerOwner(
      {
        method: "get",
        path: "/v1/update/readiness",
        operationId: "getUpdateReadiness",
        summary: "现在更新会打断什么",
        tag,
        returns: "UpdateReadinessView",
      },
      () => port.readiness(),
    ),
    forServerOwner(
      {
        method: "post",
        path: "/v1/update/pause",
        operationId: "pauseForUpdate",
        summary: "为更新暂停所有运行；下次启动时接着做",
        tag,
        body: PauseBody,
        returns: "{ paused: UpdateBusyCounts }",
      },
      async (context) => port.pause(await body(context, PauseBody)),
    ),
    forServerOwner(
      {
        method: "post",
        path: "/v1/update/resume",
        operationId: "resumeAfterUpdatePause",
        summary: "没有重启：把暂停的放开",
        tag,
        returns: "UpdateResumeSummary",
      },
      () => port.resume(),
    ),
  ];
}
