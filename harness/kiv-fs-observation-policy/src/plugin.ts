import type {} from "@quorvane-ai/kiv-fs";
import type { Context } from "@quorvane-ai/trellon";
import { ObservedFiles } from "./observed-files.ts";

export const name = "fs-observation-policy";

/** Lets an agent change a file only as it last saw it. Its answers are final. */
export function apply(ctx: Context): void {
  const files = new ObservedFiles();
  ctx.effect(() => () => files.clear(), "fs-observation-policy observed-state teardown");
  ctx.on("fs/observed", (target, observation, actor) => files.record(target, observation, actor));
  ctx.on("fs/write-intent", async (target, actor) => files.expectedForWrite(target, actor));
  ctx.on("fs/edit-intent", async (target, actor) => files.expectedForChange(target, actor));
  ctx.on("fs/delete-intent", async (target, actor) => files.expectedForChange(target, actor));
}
