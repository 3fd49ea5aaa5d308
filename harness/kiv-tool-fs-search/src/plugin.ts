/*
 * Checks the limits, then registers both search tools with one shared `CutResults`, so that a
 * single hook can save what either of them has cut.
 */
import type { Context } from "@quorvane-ai/trellon";
import { checkLimits, type SearchConfig } from "./config.ts";
import { CutResults } from "./cut-results.ts";
import { globTool } from "./glob-tool.ts";
import { grepTool } from "./grep-tool.ts";

export const name = "tool-fs-search";
export const inject = ["subprocess", "tools", "workingDirectory"];

/** Lets agents find files by name and lines by pattern. */
export function apply(ctx: Context, config: SearchConfig): void {
  checkLimits(config);
  const cutResults = new CutResults(ctx);
  ctx.tools.register(globTool(ctx, config, cutResults));
  ctx.tools.register(grepTool(ctx, config, cutResults));
  // `next()` is awaited first, so `save` also gets what the rest of the hook chain decided.
  ctx.on("tools/post-execute", async (execution, result, next) => cutResults.save(execution, result, await next()));
}
