import { wireToolName } from "@quorvane-ai/kiv-llm/wire";
import { GatewayError } from "../errors.ts";
import type { ToolSpec } from "./chat-message.ts";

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
