import { textOf } from "../text/lenient.ts";

/** The harness calls a tool of an MCP server "mcp__<server>__<tool>". */
export const MCP_TOOL_PREFIX = "mcp__";
export const MCP_SERVER_NAME_MAX = 32;

const SEPARATOR = "__";
const HASH_LENGTH = 8;
const STEM_MAX = MCP_SERVER_NAME_MAX - HASH_LENGTH - "_".length;

/** A tool's name without its namespace: "shop.get_order" is "get_order". */
export function bareToolName(name: string): string {
  const whole = textOf(name);
  return whole.slice(whole.lastIndexOf(".") + 1);
}

/** Eight hexadecimal digits (FNV-1a) that keep shortened names apart. It protects nothing. */
export function shortHash(text: string): string {
  let hash = 0x811c9dc5;
  for (const byte of new TextEncoder().encode(textOf(text))) hash = Math.imul(hash ^ byte, 0x01000193);
  return (hash >>> 0).toString(16).padStart(HASH_LENGTH, "0");
}

/** The name under which a brand's MCP server is registered. `parseMcpToolName` always finds it again. */
export function mcpServerNameFor(workspaceId: string, kind: string): string {
  const originals = [textOf(workspaceId), textOf(kind)];
  const joined = originals.join("_").replace(/[^\w-]/g, "_");
  const name = joined.length <= MCP_SERVER_NAME_MAX ? joined : `${joined.slice(0, STEM_MAX)}_${shortHash(joined)}`;
  if (!name.includes(SEPARATOR) && !name.endsWith("_")) return name;
  // Ids that differ only in what was replaced collapse to one stem, so the hash is that of the originals.
  return `${joined.slice(0, STEM_MAX)}_${shortHash(JSON.stringify(originals))}`.replace(/_+/g, "_");
}

export function parseMcpToolName(name: string): { server: string; tool: string } | undefined {
  if (!textOf(name).startsWith(MCP_TOOL_PREFIX)) return undefined;
  const rest = name.slice(MCP_TOOL_PREFIX.length);
  const split = rest.indexOf(SEPARATOR);
  const tool = rest.slice(split + SEPARATOR.length);
  return split > 0 && tool !== "" ? { server: rest.slice(0, split), tool } : undefined;
}
