import type { ContentBlock } from "./content-block.ts";
import type { ModelMessage } from "./message.ts";

/** The blocks with some of them replaced by text. Without any such block it is the very same list. */
export function replaceWithText(
  blocks: readonly ContentBlock[],
  textFor: (block: ContentBlock) => string | undefined,
): readonly ContentBlock[] {
  let changed: ContentBlock[] | undefined;
  for (const [position, block] of blocks.entries()) {
    const text = textFor(block);
    if (text !== undefined) changed ??= blocks.slice(0, position);
    changed?.push(text === undefined ? block : { type: "text", text });
  }
  return changed ?? blocks;
}

/** The messages with their content rewritten. What needs no change stays the very same list and the same message. */
export function rewriteContent(
  messages: readonly ModelMessage[],
  rewrite: (content: readonly ContentBlock[], message: ModelMessage) => readonly ContentBlock[],
): readonly ModelMessage[] {
  let changed: ModelMessage[] | undefined;
  for (const [position, message] of messages.entries()) {
    const content = rewrite(message.content, message);
    if (content !== message.content) changed ??= messages.slice(0, position);
    changed?.push(content === message.content ? message : { ...message, content });
  }
  return changed ?? messages;
}
