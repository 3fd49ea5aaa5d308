/*
 * Registers the file tools that the configuration switches on. The tools that change files share
 * one sandbox controller, which is built only when at least one of them is wanted.
 */
import type {} from "@quorvane-ai/kiv-attachment";
import type { Context } from "@quorvane-ai/trellon";
import { applyPatchTool } from "./apply-patch-tool.ts";
import type { FileToolsConfig } from "./config.ts";
import { editTool } from "./edit-tool.ts";
import { readImageTool } from "./read-image-tool.ts";
import { readTool } from "./read-tool.ts";
import { FsSandboxController } from "./sandbox-controller.ts";
import { writeTool } from "./write-tool.ts";

export const name = "tool-fs";
/**
 * The attachment store isn't listed here, because requiring it would hold back the other tools
 * where there is none.
 */
export const inject = ["fs", "tools", "workingDirectory"];

/** Gives agents their tools for files. */
export function apply(ctx: Context, config: FileToolsConfig): void {
  if (config.read) ctx.tools.register(readTool(ctx, config));
  // Comes and goes with the store that takes the images.
  if (config.readImage) ctx.inject(["attachments"], (inner) => inner.tools.register(readImageTool(inner)));
  if (!config.write && !config.edit && !config.applyPatch) return;
  const sandbox = new FsSandboxController(ctx);
  if (config.write) ctx.tools.register(writeTool(ctx, sandbox));
  if (config.edit) ctx.tools.register(editTool(ctx, sandbox));
  if (config.applyPatch) ctx.tools.register(applyPatchTool(ctx, sandbox));
}
