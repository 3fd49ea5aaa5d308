/*
 * Builds the registry's definition of one tool of an MCP server. Its execute step calls the
 * server, checks the answer against the SDK's schema, and returns the content or throws. For a
 * result with images it also prepares content with stored attachments and keeps it under the
 * execution's token. The projection step later takes it out by the same token, and offers it only
 * if the result is still what execute returned.
 */
import { type CallToolResult, CallToolResultSchema, type Tool } from "@modelcontextprotocol/sdk/types.js";
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import { assertSupportedJsonSchema, type ToolDefinition } from "@quorvane-ai/kiv-tools";
import { deepEqualJson, isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import { McpLocalError } from "./errors.ts";
import { extractText, projectImages } from "./tool-content.ts";
import { publicToolName } from "./tool-name.ts";

export interface McpToolOptions {
  readonly serverName: string;
  /** As the server lists it. */
  readonly tool: Tool;
  /**
   * Gets the name the server uses, not the public one. The answer is untyped because callTool
   * validates it.
   */
  readonly call: (rawName: string, args: JsonObject, signal: AbortSignal) => Promise<unknown>;
  readonly redact: (text: string) => string;
}

type McpValue = Pick<CallToolResult, "content" | "structuredContent">;

export function createMcpToolDefinition(ctx: Context, options: McpToolOptions): ToolDefinition<JsonObject, McpValue> {
  const { serverName, tool } = options;
  // Weak keys let an entry go with its token if the projection step is not reached.
  const projections = new WeakMap<object, { readonly value: McpValue; readonly content: readonly ContentBlock[] }>();
  return {
    name: publicToolName(serverName, tool.name),
    description: tool.description ?? "",
    parameters: tool.inputSchema as JsonObject,
    output: { schema: outputSchemaOf(tool), render: (_, value) => asText(value) },
    async execute(args, execution) {
      // Arguments that are no JSON object become an empty one, and the server judges what is
      // missing.
      const value = await callTool(options, isJsonObject(args) ? args : {}, execution.signal);
      if (value.content.some(({ type }) => type === "image")) {
        projections.set(execution.token, { value, content: await projectImages(ctx, value.content, execution) });
      }
      return value;
    },
    // What a hook has made of the result stands: the images must not bring back what it took out.
    projectContent({ token }, result) {
      const projection = projections.get(token);
      // Removed before the checks, so that a failed result gives up its entry too.
      projections.delete(token);
      if (!projection || result.isError) return undefined;
      const { value, content } = projection;
      // Compares with the text that render makes. If a hook put "Withheld." in place of the
      // rendered text, the two differ, undefined is returned and the images stay out.
      return deepEqualJson([result.value, result.content], [value, asText(value)]) ? content : undefined;
    },
  };
}

async function callTool(
  { tool, call, redact }: McpToolOptions,
  args: JsonObject,
  signal: AbortSignal,
): Promise<McpValue> {
  // Checked before the call, so the server is not asked at all.
  if (tool.execution?.taskSupport === "required") {
    throw new McpLocalError(`Tool "${tool.name}" requires task-based execution, which this bridge does not support`);
  }
  const { data: result, error } = CallToolResultSchema.safeParse(await call(tool.name, args, signal));
  if (!result) {
    const issues = error.issues.map(({ message }) => message).join("; ");
    throw new McpLocalError(redact(`Tool "${tool.name}" returned an invalid MCP result: ${issues}`));
  }
  const { content, structuredContent } = result;
  // An error result is well-formed MCP, so it passes the schema and has to be turned into a throw
  // here. No images are projected for it.
  if (result.isError) throw new McpLocalError(redact(textOf(result)), "MCP_TOOL_ERROR");
  return { content, ...(structuredContent && { structuredContent }) };
}

function textOf({ content, structuredContent }: McpValue): string {
  // Blocks win over structured content, which is put into words only when there are no blocks. The
  // value still carries both.
  if (content.length > 0) return content.map(extractText).join("\n");
  return structuredContent ? JSON.stringify(structuredContent) : "(no content)";
}

function asText(value: McpValue): ContentBlock[] {
  return [{ type: "text", text: textOf(value) }];
}

function outputSchemaOf({ outputSchema }: Tool): JsonObject {
  const structured = supported(outputSchema);
  // With a usable schema the structured content is required and checked. Otherwise it is optional,
  // and the empty schema accepts anything.
  return {
    type: "object",
    properties: { content: { type: "array" }, structuredContent: structured ?? {} },
    required: structured ? ["content", "structuredContent"] : ["content"],
    additionalProperties: false,
  };
}

/** Nothing for a schema that the tool registry can't check: the server's structured content may then be anything. */
function supported(schema: unknown): JsonObject | undefined {
  try {
    // Signals refusal by throwing. When it returns, it has also narrowed the type, which the
    // return below relies on.
    assertSupportedJsonSchema(schema);
    return schema;
  } catch {
    return undefined;
  }
}
