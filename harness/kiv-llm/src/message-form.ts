/*
 * Run-time checks for messages and content blocks that come in as unknown values. `isMessageOf`
 * tests the members that all roles share, then passes each content entry to `isContentBlock`, and
 * looks at the tool members last. A block is judged by the entry of `BLOCK_FORMS` for its type, or
 * by its type alone when it is a plugin's.
 */
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";
import type { ContentBlock } from "./content-block.ts";
import type { MessageRole, ModelMessage } from "./message.ts";

type Members = Readonly<Record<string, unknown>>;

const BLOCK_FORMS: Readonly<Record<string, (block: Members) => boolean>> = {
  text: (block) => isString(block.text),
  reasoning: (block) => isString(block.text),
  // `offloaded` is either absent or true: an explicit false fails the check.
  image: (block) =>
    isRecord(block.attachment) &&
    isString(block.attachment.attachmentId) &&
    isString(block.attachment.mediaType) &&
    [block.attachment.width, block.attachment.height, block.attachment.bytes].every(isCount) &&
    (block.offloaded === undefined || block.offloaded === true),
  file: (block) =>
    isRecord(block.attachment) &&
    isString(block.attachment.attachmentId) &&
    isString(block.attachment.name) &&
    isCount(block.attachment.bytes),
  "tool-call": (block) => isString(block.id) && isString(block.name) && isString(block.arguments),
  "tool-addition": (block) => isString(block.toolName) && block.toolName !== "",
  "tool-removal": (block) => isString(block.toolName) && block.toolName !== "",
};

/** Whether a value that was read from somewhere is a content block. Members that nobody knows are fine. */
export function isContentBlock(value: unknown): value is ContentBlock {
  if (!isRecord(value) || !isString(value.type)) return false;
  // The members of a plugin block aren't looked at, so a true here says nothing about them.
  if (isPluginBlockType(value.type)) return true;
  // The own-key test keeps inherited names out: "__proto__" would find an object here, and calling
  // it would throw.
  return Object.hasOwn(BLOCK_FORMS, value.type) && BLOCK_FORMS[value.type]?.(value) === true;
}

/** Whether a value that was read from somewhere is a message of that role. */
export function isMessageOf<Role extends MessageRole>(
  role: Role,
  value: unknown,
): value is Extract<ModelMessage, { role: Role }> {
  if (!isRecord(value) || value.role !== role || !isString(value.id) || value.id === "") return false;
  // A source of kind "model" passes without a provider or model; `isModelSource` tests those.
  if (!isRecord(value.source) || !isString(value.source.kind) || value.source.kind === "") return false;
  if (!Array.isArray(value.content) || !value.content.every(isContentBlock)) return false;
  if (role !== "tool") return true;
  return isString(value.toolCallId) && (value.isError === undefined || typeof value.isError === "boolean");
}

export function isPluginBlockType(type: string): type is `plugin:${string}` {
  return type.startsWith("plugin:") && type !== "plugin:";
}

export function isString(value: unknown): value is string {
  return typeof value === "string";
}
