import type {} from "@quorvane-ai/kiv-mcp-manager";
import type { Context } from "@quorvane-ai/trellon";

/** Comes before the agent, whose first request is to have the servers' tools. A server that fails doesn't fail the run. */
export async function awaitMcpServers(
  ctx: Context,
  stderr: Pick<NodeJS.WritableStream, "write">,
  signal: AbortSignal,
): Promise<void> {
  for (const { name, error } of (await ctx.get("mcpManager")?.whenStarted(signal)) ?? []) {
    stderr.write(`kiv: MCP server "${name}" is not available: ${error}\n`);
  }
}
