import { isMessageOf, type MessageRole } from "@quorvane-ai/kiv-llm";
import { isCount, isJsonObject } from "@quorvane-ai/kiv-util-values";
import { firstFault, isName, isPositive, isText, oneOf, optional, record } from "./member-tests.ts";
import type { Members } from "./unchecked-event.ts";

/** Says what keeps a value from being a message of that role that a log may hold. */
export function messageFault(role: MessageRole, value: unknown): string | undefined {
  const content: unknown = isJsonObject(value) ? value.content : undefined;
  for (const block of Array.isArray(content) ? (content as unknown[]) : []) {
    const fault = isJsonObject(block) ? blockFault(role, block) : undefined;
    if (fault !== undefined) return fault;
  }
  if (!isMessageOf(role, value) || !isProducerSource(value.source, role)) {
    return `${role} message requires id, role, content, and a producer-owned source`;
  }
  if (value.role === "tool" && value.source.callId !== value.toolCallId) {
    return "tool message must name the call that it answers in its source too";
  }
  return undefined;
}

/** The kind "plugin" is an old way to name a producer: the plugin's name stands beside it. */
export function isProducerSource(source: unknown, role?: MessageRole): boolean {
  if (!isJsonObject(source) || !isName(source.kind)) return false;
  return source.kind !== "plugin" || (role !== "developer" && isName(source.plugin));
}

/** What is wrong with a block beyond its own form. */
function blockFault(role: MessageRole, block: Members): string | undefined {
  const { type } = block;
  if (type === "tool-addition" || type === "tool-removal") {
    if (role !== "developer") return `${type} requires developer role`;
    if (!isName(block.toolName)) return `${type} requires a nonempty toolName`;
    // The request header that the message names declares the tool.
    return type === "tool-addition" && "tool" in block ? "tool-addition must omit inline tool definitions" : undefined;
  }
  return type === "image" && role === "system" ? systemImageFault(block.attachment) : undefined;
}

const attachmentFault = firstFault({
  attachmentId: isName,
  mediaType: oneOf("image/png", "image/jpeg", "image/webp", "image/gif"),
  bytes: isCount,
  width: isPositive,
  height: isPositive,
  name: optional(isText),
  originalDimensions: optional(record({ width: isPositive, height: isPositive })),
});

function systemImageFault(attachment: unknown): string | undefined {
  const fault = isJsonObject(attachment) ? attachmentFault(attachment) : "attachment";
  return fault && `system image requires a supported ${fault}`;
}
