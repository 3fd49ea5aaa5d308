import type {} from "@quorvane-ai/kiv-system-prompt";
import type { Context } from "@quorvane-ai/trellon";
import { type ClientConfig, validateServer } from "./config.ts";
import { McpConnection } from "./connection.ts";
import { McpLocalError } from "./errors.ts";
import { ServerSite } from "./server-site.ts";
import type { McpStatus } from "./status.ts";

export const name = "mcp-client";
export const inject = ["credentials", "subprocess", "tools"];

/** Offers one MCP server's tools, instructions and resources. The plugin has started when the first attempt is over. */
export async function apply(ctx: Context, config: ClientConfig): Promise<void> {
  const failure = await mountBridge(ctx, config, () => {}).firstAttempt;
  if (failure === undefined) return;
  const text = `MCP server "${config.serverName}" is not available: ${failure}`;
  if (config.failOnStartupError) throw new McpLocalError(text);
  ctx.logger.warn("%s", text);
}

/** The same for whoever follows the status and doesn't wait. The connection lives as long as the context's plugin. */
export function mountBridge(ctx: Context, config: ClientConfig, onStatus: (status: McpStatus) => void): McpConnection {
  const { serverName } = config;
  validateServer(config, `servers.${serverName}`);
  const connection = new McpConnection(new ServerSite(ctx, config), onStatus);
  ctx.effect(() => () => connection.dispose(), "mcp-client connection");
  ctx.inject(["systemPrompt"], ({ systemPrompt }) => {
    systemPrompt.section({
      name: `mcp:${serverName}`,
      order: systemPrompt.getSectionOrder("MCP_SERVERS"),
      interpolate: false,
      text: () => connection.instructions,
    });
  });
  ctx.inject(["mcpResources"], ({ mcpResources }) => void mcpResources.register(serverName, connection));
  ctx.on("credentials/changed", () => connection.refreshCredentials());
  connection.refreshCredentials();
  return connection;
}
