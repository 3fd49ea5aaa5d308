import type { ToolCallId } from "@quorvane-ai/kiv-brand";
import { assertNever, type JsonValue } from "@quorvane-ai/kiv-util-values";
import type { ContentBlock } from "./content-block.ts";
import { LlmError } from "./llm-error.ts";
import type { StreamChunk, TokenUsage } from "./stream-chunk.ts";

interface GrowingBlock {
  readonly type: ContentBlock["type"];
  readonly pieces: string[];
  id?: ToolCallId;
  name?: string;
  /** The block as its end brought it. */
  finished?: ContentBlock;
}

/** Turns the chunks of one answer into the content of its message. */
export class BlockAssembler {
  /** The provider's latest count. */
  usage: TokenUsage | undefined;
  replayState: JsonValue | undefined;
  private readonly growing = new Map<number, GrowingBlock>();

  push(chunk: StreamChunk): void {
    switch (chunk.type) {
      case "text-delta":
        this.openBlock(chunk.index, "text").pieces.push(chunk.text);
        return;
      case "reasoning-delta":
        this.openBlock(chunk.index, "reasoning").pieces.push(chunk.text);
        return;
      case "tool-call-delta": {
        const call = this.openBlock(chunk.index, "tool-call");
        call.id = chunk.id;
        call.name ??= chunk.name;
        call.pieces.push(chunk.argumentsDelta);
        return;
      }
      case "block-start":
        this.openBlock(chunk.index, chunk.blockType);
        return;
      case "block-end":
        this.openBlock(chunk.index, chunk.block.type).finished = chunk.block;
        return;
      case "usage":
        this.usage = chunk.usage;
        return;
      case "finish":
        this.replayState = chunk.replayState;
        return;
      default:
        assertNever(chunk, "StreamChunk");
    }
  }

  /** The content in the order of the answer. A block that never ended counts as far as it came. */
  blocks(): ContentBlock[] {
    return this.inOrder().flatMap((block) => block.finished ?? contentSoFar(block));
  }

  /**
   * What an interrupted answer is worth keeping: the finished blocks, and the words of the block that was cut short. A
   * tool call that was still being written is left out, for nobody knows what it was to become.
   */
  interruptedBlocks(): ContentBlock[] {
    return this.inOrder().flatMap((block) => {
      if (block.finished !== undefined) return block.finished;
      return block.type === "tool-call" || block.pieces.join("").trim() === "" ? [] : contentSoFar(block);
    });
  }

  private openBlock(index: number, type: ContentBlock["type"]): GrowingBlock {
    const present = this.growing.get(index);
    if (present === undefined) {
      const block: GrowingBlock = { type, pieces: [] };
      this.growing.set(index, block);
      return block;
    }
    if (present.type === type && present.finished === undefined) return present;
    const state = present.finished === undefined ? "open" : "finished";
    throw new LlmError(`a ${type} chunk came for the ${state} ${present.type} block ${index}`, "MALFORMED_RESPONSE");
  }

  private inOrder(): GrowingBlock[] {
    return [...this.growing].sort(([a], [b]) => a - b).map(([, block]) => block);
  }
}

function contentSoFar({ type, pieces, id, name }: GrowingBlock): ContentBlock[] {
  const text = pieces.join("");
  if (type === "text" || type === "reasoning") return [{ type, text }];
  if (type === "tool-call" && id !== undefined) return [{ type, id, name: name ?? "", arguments: text }];
  // Other blocks have no deltas: before their end there is nothing of them.
  return [];
}
