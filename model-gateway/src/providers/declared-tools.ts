import { wireToolName } from "@quorvane-ai/kiv-llm/wire";
import type { Tool } from "@quorvane-ai/kiv-llm-client";
import type { ProviderRequest } from "../call.ts";

/** A request's tools under their wire names, each once, and the one that the model has to call. */
export function declaredTools({ tools = [], tool_choice }: Pick<ProviderRequest, "tools" | "tool_choice">): {
  tools: Tool[];
  forcedTool?: string;
} {
  const declared = new Map<string, Tool>();
  for (const { name: own, description, input_schema } of tools) {
    const name = wireToolName(own);
    if (!declared.has(name)) declared.set(name, { name, description, parameters: { type: "object", ...input_schema } });
  }
  return { tools: [...declared.values()], forcedTool: tool_choice && wireToolName(tool_choice.name) };
}
