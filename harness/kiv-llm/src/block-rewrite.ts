import type { ContentBlock } from "./content-block.ts";
import type { ModelMessage } from "./message.ts";

// Each request sends the whole conversation through here, and mostly nothing changes. On frozen lists a plain loop finds
// that out several times faster than the methods of the list.

/** The blocks with some of them replaced by text. Without any such block it is the very same list. */
export function replaceWithText(
  blocks: readonly ContentBlock[],
  textFor: (block: ContentBlock) => string | undefined,
): readonly ContentBlock[] {
  const replaced = (block: ContentBlock): ContentBlock => {
    const text = textFor(block);
    return text === undefined ? block : { type: "text", text };
  };
  for (const block of blocks) if (textFor(block) !== undefined) return blocks.map(replaced);
  return blocks;
}

/** The messages with their content rewritten. What needs no change stays the very same list and the same message. */
export function rewriteContent(
  messages: readonly ModelMessage[],
  rewrite: (content: readonly ContentBlock[], message: ModelMessage) => readonly ContentBlock[],
): readonly ModelMessage[] {
  const rewritten = (message: ModelMessage): ModelMessage => {
    const content = rewrite(message.content, message);
    return content === message.content ? message : { ...message, content };
  };
  for (const message of messages) if (rewritten(message) !== message) return messages.map(rewritten);
  return messages;
}
