// An MCP server on standard input and output, as a person would add one. It shows which of the server's keys it got.
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";

const server = new McpServer({ name: "notes", version: "1" });
const keys = Object.keys(process.env).filter((name) => /SECRET|TOKEN/.test(name));
server.registerTool("read_notes", { description: `Reads notes. ${keys.join()}` }, () => ({ content: [] }));
await server.connect(new StdioServerTransport());
