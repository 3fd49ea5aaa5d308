import type {} from "@quorvane-ai/kiv-shell";
import type { Context } from "@quorvane-ai/trellon";
import { shellTool } from "./shell-tool.ts";

export const name = "tool-bash";
export const inject = ["shell", "shellEnv", "tools", "workingDirectory"];

/** Gives agents the tool that runs shell commands. */
export function apply(ctx: Context): void {
  ctx.tools.register(shellTool(ctx));
}
