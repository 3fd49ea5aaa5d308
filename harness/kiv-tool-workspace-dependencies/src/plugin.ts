/*
 * Registers a tool that tells an agent where a ready runtime lies, and installs it first where
 * needed. Loading the plugin installs nothing: the work is done by the call, which returns the
 * paths as JSON. A later call finds the copy in place and only checks it, unless the source's
 * manifest has changed.
 */
import { join, resolve } from "node:path";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { defineTool } from "@quorvane-ai/kiv-tools";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { installPrimaryRuntime } from "./install.ts";

export const name = "tool-workspace-dependencies";
export const inject = ["tools"];

export const Config = Schema.object({
  source: Schema.string().required().description("The prepared runtime tree: the directory that holds runtime.json."),
}).required();

/** Gives agents a ready Python, and Node.js where the runtime has it. All workspaces share one installed copy. */
export function apply(ctx: Context, config: Resolved<typeof Config>): void {
  // Made absolute at load, so that a later change of the working directory can't move it.
  const source = resolve(config.source);
  const root = join(resolveKivHome(), "runtime");
  ctx.tools.register(
    defineTool({
      name: "workspace_dependencies",
      description:
        "Gives the absolute paths of a ready Python with its installed distributions, and of Node.js and pnpm where they are bundled. " +
        "Use these instead of installing anything. They are not on PATH; run pnpm with that Node.js. The first call may take a while.",
      parameters: {},
      output: {
        schema: {
          type: "object",
          properties: {
            python: { type: "string", required: true },
            pythonPackages: { type: "string", required: true },
            pythonDistributions: { type: "json", required: true },
            node: { type: "string" },
            nodePackages: { type: "string" },
            pnpm: { type: "string" },
          },
        },
        render: (_, paths) => [{ type: "text", text: JSON.stringify(paths) }],
      },
      // The signal ends both the wait for the install lock and, between two entries, the copying.
      execute: (_, { signal }) => installPrimaryRuntime(source, root, signal),
    }),
  );
}
