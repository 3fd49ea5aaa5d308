/*
 * Checks the body of a chat completions call and turns it into the messages and tools that a
 * script reads. The schema comes first and fills in missing lists, so the two functions can map
 * its output without checking for them.
 */
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { ChatMessage, ToolSpec } from "@plenvaro/model-gateway";
import { z } from "zod";

const WireCall = z.object({ id: z.string(), function: z.object({ name: z.string(), arguments: z.string() }) });
const WireMessage = z.object({
  role: z.enum(["system", "user", "assistant", "tool"]),
  content: z.union([z.string(), z.array(z.looseObject({ type: z.string(), text: z.string().optional() }))]),
  tool_calls: z.array(WireCall).default([]),
  tool_call_id: z.string().optional(),
});
const WireTool = z.object({ function: z.object({ name: z.string(), description: z.string().default("") }) });

/** The body of a chat completions call, as far as a scripted model reads it. */
export const ChatRequest = z.looseObject({
  model: z.string(),
  messages: z.array(WireMessage).default([]),
  tools: z.array(WireTool).default([]),
});

/** The wire tells a tool's result by its call alone, and a script by the tool's name. */
export function messagesOf({ messages }: z.output<typeof ChatRequest>): ChatMessage[] {
  // Filled while the messages are mapped in order, so a call has to come before its result. A
  // result whose call hasn't been seen gets no `name`.
  const toolOfCall = new Map<string, string>();
  return messages.map(({ role, content, tool_calls, tool_call_id }) => {
    const calls = tool_calls.map(({ id, function: { name, arguments: input } }) => {
      toolOfCall.set(id, name);
      const given: unknown = JSON.parse(input);
      // Arguments arrive as JSON text. Valid JSON that is no object, such as 3, becomes an empty
      // input.
      return { id, name, input: isJsonObject(given) ? given : {} };
    });
    // Parts without text drop out: "a", an image and "b" become two lines, "a" and "b".
    const text = typeof content === "string" ? content : content.flatMap((part) => part.text ?? []).join("\n");
    const name = toolOfCall.get(tool_call_id ?? "");
    return { role, content: text, ...(calls.length > 0 && { tool_calls: calls }), ...(name && { name }) };
  });
}

export function toolsOf({ tools }: z.output<typeof ChatRequest>): ToolSpec[] {
  return tools.map((tool) => tool.function);
}
