/*
 * Answers HTTP requests through the MCP SDK's own server, whose single tool returns a fixed text.
 * Requests that carry a known session id share that session's transport, and others open a new
 * server and transport.
 */
import { randomUUID } from "node:crypto";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { Page } from "@quorvane-ai/kiv-web/testing";
import type { z } from "zod";

/** A real MCP server with sessions and one tool, which sends a notification before its result. */
export function mcpStandIn(toolName: string, inputSchema: z.ZodObject, text: string): Page {
  const sessions = new Map<unknown, StreamableHTTPServerTransport>();

  async function openSession(): Promise<StreamableHTTPServerTransport> {
    // Without the logging capability the SDK refuses to send the message notification below.
    const server = new McpServer({ name: "stand-in", version: "1" }, { capabilities: { logging: {} } });
    server.registerTool(toolName, { inputSchema }, async (_, { sendNotification }) => {
      await sendNotification({ method: "notifications/message", params: { level: "info", data: "searching" } });
      return { content: [{ type: "text", text }] };
    });
    const transport: StreamableHTTPServerTransport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      // The id exists only once the client has initialized, so the transport is stored from this
      // callback.
      onsessioninitialized: (id) => void sessions.set(id, transport),
    });
    await server.connect(transport as Transport);
    return transport;
  }

  return async ({ request, response, body }) => {
    const transport = sessions.get(request.headers["mcp-session-id"]) ?? (await openSession());
    // An empty body, such as that of a DELETE, would make JSON.parse throw.
    await transport.handleRequest(request, response, body === "" ? undefined : JSON.parse(body));
  };
}
