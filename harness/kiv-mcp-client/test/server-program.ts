// An MCP server for tests: `server-program.ts stdio`, or `server-program.ts PORT`, which prints the port it has.
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import {
  CallToolRequestSchema,
  type CallToolResult,
  ListToolsRequestSchema,
  ReadResourceRequestSchema,
} from "@modelcontextprotocol/sdk/types.js";

/**
 * Must end in padding, or the tool that strips it would send the same data as the plain one.
 */
const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";
const { TOKEN = "" } = process.env;

const say = (text: string): CallToolResult => ({ content: [{ type: "text", text }] });
const picture = (data: string, mimeType = "image/png"): CallToolResult => ({
  content: [...say("A pixel.").content, { type: "image", data, mimeType }],
});

/**
 * Makes a separate server with its own tool map, so that a swap in one HTTP session leaves the
 * others alone. The caller connects it.
 */
function createMcpServer(): Server {
  // The SDK refuses handlers and notifications whose capability is not declared: the tool handlers
  // and the list change need tools, and reading needs resources.
  const capabilities = { tools: { listChanged: true }, resources: {} };
  const server = new Server({ name: "test", version: "1" }, { capabilities, instructions: "Use {{pixels}} wisely." });
  const tools = new Map<string, () => CallToolResult | Promise<CallToolResult>>(
    Object.entries({
      picture: () => picture(PIXEL),
      unpadded: () => picture(PIXEL.replaceAll("=", "")),
      // The same bytes under another media type, so only the declared type can be the ground for
      // refusal.
      drawing: () => picture(PIXEL, "image/svg+xml"),
      token: () => say(TOKEN),
      refuse: () => ({ ...say(`bad token ${TOKEN}`), isError: true }),
      // Unlike the tool above, this one ends in a JSON-RPC error, which the SDK makes from the
      // throw.
      throw() {
        throw new Error(`bad token ${TOKEN}`);
      },
      // SIGKILL can't be handled, so the process goes without an answer or any cleanup.
      die: () => new Promise<never>(() => process.kill(process.pid, "SIGKILL")),
      hang: () => new Promise<never>(() => {}),
      // Starts a child that runs for 600 seconds unless it is ended, and reports both process IDs,
      // so that a test can see what becomes of a server's descendants.
      pids: () => say(`pids ${process.pid} ${spawn("sleep", ["600"], { stdio: "ignore" }).pid}`),
      async swap() {
        // The map changes before the notification goes out, so a client that lists again at once
        // gets the new tools.
        tools.delete("swap");
        tools.set("with.dot", () => say("swapped"));
        await server.sendToolListChanged();
        return say("done");
      },
    }),
  );
  server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
    // The cursor is an offset, and a page holds four tools. The ten tools come in pages from 0, 4
    // and 8, and the last has no cursor because 12 is not below 10. Clients must follow the
    // cursors to see them all.
    const start = Number(params?.cursor ?? 0);
    const page = [...tools.keys()]
      .slice(start, start + 4)
      .map((name) => ({ name, inputSchema: { type: "object" as const } }));
    return { tools: page, ...(start + 4 < tools.size && { nextCursor: String(start + 4) }) };
  });
  // An unknown name gets an ordinary result and not an error.
  server.setRequestHandler(CallToolRequestSchema, ({ params }) => tools.get(params.name)?.() ?? say("unknown"));
  server.setRequestHandler(ReadResourceRequestSchema, ({ params: { uri } }) => ({
    contents: [
      { uri, text: "The notes." },
      { uri, blob: "AAAA" },
    ],
  }));
  return server;
}

const [, , place] = process.argv;
if (place === "stdio") {
  console.error(`starting with ${TOKEN}`);
  // Standard output carries the protocol here, so the client has to get past a line that is no
  // JSON.
  console.log("a banner that is no message");
  await createMcpServer().connect(new StdioServerTransport());
} else {
  const sessions = new Map<unknown, StreamableHTTPServerTransport>();
  const open = async (): Promise<StreamableHTTPServerTransport> => {
    // Chosen before the transport exists, so that the map knows the session before the client
    // learns its ID.
    const id = randomUUID();
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: () => id });
    sessions.set(id, transport);
    await createMcpServer().connect(transport as Transport);
    return transport;
  };
  const http = createServer((request, response) => {
    const id = request.headers["mcp-session-id"];
    // The token is checked before the session. A request without a session ID opens a session, and
    // an unknown ID gets 404, as happens to old sessions after a restart.
    if (request.headers.authorization !== "Bearer open-sesame") response.writeHead(401).end();
    else if (id === undefined) void open().then((transport) => transport.handleRequest(request, response));
    else void (sessions.get(id)?.handleRequest(request, response) ?? response.writeHead(404).end());
  });
  // On a busy machine, closing an idle connection can cross the client's next request, which then fails with a reset.
  http.keepAliveTimeout = 0;
  // Printed once the server listens, because with port 0 the real number is not known earlier.
  http.listen(Number(place), "127.0.0.1", () => console.log((http.address() as AddressInfo).port));
}
