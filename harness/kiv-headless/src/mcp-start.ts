import type {} from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-mcp-manager";
import type { Context } from "@quorvane-ai/trellon";

/**
 * Holds back the first step until the servers' tools are there, so a command that asks no model waits for none. A
 * server that fails is named, and doesn't fail the run.
 */
export function holdStepsForMcpServers(ctx: Context, stderr: Pick<NodeJS.WritableStream, "write">): void {
  const manager = ctx.get("mcpManager");
  if (!manager) return;
  let hasStarted = false;
  ctx.on(
    "agent/pre-step",
    async ({ signal }, next) => {
      if (hasStarted) return next();
      const failures = await manager.whenStarted(signal);
      // Another agent's step may have waited too.
      for (const { name, error } of hasStarted ? [] : failures) {
        stderr.write(`kiv: MCP server "${name}" is not available: ${error}\n`);
      }
      hasStarted = true;
      return next();
    },
    // Before those that measure the request.
    { prepend: true },
  );
}
