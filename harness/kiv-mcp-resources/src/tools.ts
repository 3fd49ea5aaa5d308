/*
 * Defines the three tools through which an agent lists and reads MCP resources. Each turns its
 * arguments into a request and passes it to the given send function along with the execution,
 * which identifies the calling agent. All share one output form, which turns the JSON result into
 * text.
 */
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import { defineTool, type RegisterOptions, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import type { ResourceRequest } from "./resources.ts";

type Send = (server: string, request: ResourceRequest, execution: ToolExecution) => Promise<JsonObject>;

/**
 * These two differ only in name, method and description, so one loop defines both.
 */
const LISTS = [
  { name: "list_mcp_resources", method: "resources/list", description: "Lists the resources of an MCP server." },
  {
    name: "list_mcp_resource_templates",
    method: "resources/templates/list",
    description: "Lists the URI templates under which an MCP server has further resources.",
  },
] as const;

const server = {
  type: "string",
  required: true,
  description: "The server's name, as in mcp__<server>__<tool>.",
} as const;

const output = {
  schema: { type: "json" },
  render: (args: { readonly server: string }, result: unknown) => renderResourceResult(args.server, result),
} as const;

export function registerResourceTools(ctx: Context, send: Send, options: RegisterOptions): void {
  for (const { name, method, description } of LISTS) {
    const list = defineTool({
      name,
      description,
      parameters: { server, cursor: { type: "string", description: "The nextCursor of the page before." } },
      output,
      isConcurrencySafe: () => true,
      // A missing or empty cursor is left out of the request altogether, which then asks for the
      // first page. The argument is renamed because the parameter definition above is also called
      // server.
      execute: ({ server: from, cursor }, execution) => send(from, { method, ...(cursor && { cursor }) }, execution),
    });
    ctx.tools.register(list, options);
  }
  const read = defineTool({
    name: "read_mcp_resource",
    description: "Reads a resource of an MCP server.",
    parameters: { server, uri: { type: "string", required: true, description: "From a list, a template or a link." } },
    output,
    isConcurrencySafe: () => true,
    execute: ({ server: from, uri }, execution) => send(from, { method: "resources/read", uri }, execution),
  });
  ctx.tools.register(read, options);
}

function renderResourceResult(serverName: string, result: unknown): ContentBlock[] {
  // The replacer meets every nested key, so a blob is shortened at any depth: one of 4000
  // characters becomes a short note with that number. Only the text changes; the result itself
  // keeps its data.
  const json = JSON.stringify(result, (key, value: unknown) =>
    key === "blob" && typeof value === "string"
      ? `[binary resource: ${value.length} base64 characters; available to programmatic callers]`
      : value,
  );
  return [{ type: "text", text: `MCP server: ${serverName}\n${json}` }];
}
