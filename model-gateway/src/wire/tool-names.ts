import { GatewayError } from "../errors.ts";
import type { ToolSpec } from "./chat-message.ts";

const LONGEST_WIRE_NAME = 64;

/** A name that every wire accepts: ASCII letters, digits, "_" and "-". */
export function wireToolName(name: string): string {
  return name.replaceAll(/[^\w-]/g, "_").slice(0, LONGEST_WIRE_NAME) || "_";
}

/** From wire names back to the tools' own. Refuses two tools that a model couldn't tell apart. */
export function toolNameMap(tools: readonly ToolSpec[] = []): Map<string, string> {
  const names = new Map<string, string>();
  for (const { name } of tools) {
    const wire = wireToolName(name);
    const earlier = names.get(wire);
    if (earlier !== undefined && earlier !== name) {
      throw new GatewayError("invalid_input", "two tool names collapse to the same wire name", {
        wire,
        names: [earlier, name],
      });
    }
    names.set(wire, name);
  }
  return names;
}
