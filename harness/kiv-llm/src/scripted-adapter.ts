/*
 * A model adapter that plays prepared entries in place of a provider. `stream` records the
 * request, checks that its tool calls are answered, then takes the next entry: an error is thrown,
 * a function's chunks are passed on, and an answer is turned into blocks by `contentOf` and into
 * chunks by `chunksOf`. The script and the tool call counter last as long as the adapter, so the
 * order of calls decides what each one gets.
 */
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { LlmAdapter, type ProviderInfo } from "./adapter.ts";
import type { CallOptions } from "./call-options.ts";
import type { ContentBlock } from "./content-block.ts";
import { LlmError } from "./llm-error.ts";
import type { ModelMessage } from "./message.ts";
import type { ModelInfo } from "./model-info.ts";
import type { FinishReason, StreamChunk, TokenUsage } from "./stream-chunk.ts";

export interface ScriptedToolCall {
  readonly name: string;
  /** A text stands for itself, so that it can be malformed. */
  readonly arguments?: JsonObject | string;
  /** By default "call-1", "call-2" and so on over the whole script. */
  readonly id?: string;
}

export interface ScriptedAnswer {
  readonly reasoning?: string;
  readonly text?: string;
  readonly toolCalls?: readonly ScriptedToolCall[];
  readonly usage?: TokenUsage;
  /** By default what the answer's content implies. */
  readonly finish?: FinishReason;
}

/** What happens on one call: an answer, a failure, or whatever the function yields. */
export type ScriptedCall = ScriptedAnswer | Error | ((options: CallOptions) => AsyncIterable<StreamChunk>);

/** A model for tests. It plays its script, one entry a call, and refuses what a real provider would refuse. */
export class ScriptedAdapter extends LlmAdapter {
  /** What it was asked, in order. */
  readonly requests: CallOptions[] = [];
  /**
   * A copy, because `stream` shifts entries off it and the caller's array has to stay whole.
   */
  private readonly script: ScriptedCall[];
  private readonly facts: Partial<ModelInfo>;
  private toolCalls = 0;

  constructor(script: readonly ScriptedCall[], facts: Partial<ModelInfo> = {}) {
    super();
    this.script = [...script];
    this.facts = facts;
  }

  providerInfo(provider: string): ProviderInfo {
    return { id: provider, name: provider };
  }

  async resolveModel(provider: string, model: string): Promise<ModelInfo> {
    // The facts come last, so they can override even the provider and id.
    return { provider, id: model, name: model, ...this.facts };
  }

  async *stream(options: CallOptions): AsyncGenerator<StreamChunk, void, undefined> {
    // Recorded before the checks, so refused requests are in the list too. As in any generator,
    // nothing here runs until the first chunk is asked for.
    this.requests.push(options);
    // Checked before `shift`, so a refused request uses up no entry.
    assertCallsAnswered(options.messages);
    const entry = this.script.shift();
    if (entry === undefined)
      throw new LlmError(`the script has no answer to request ${this.requests.length}`, "UNKNOWN");
    if (entry instanceof Error) throw entry;
    if (typeof entry === "function") yield* entry(options);
    else yield* chunksOf(this.contentOf(entry), entry);
  }

  private contentOf({ reasoning, text, toolCalls = [] }: ScriptedAnswer): ContentBlock[] {
    return [
      ...(reasoning === undefined ? [] : [{ type: "reasoning", text: reasoning } as const]),
      ...(text === undefined ? [] : [{ type: "text", text } as const]),
      ...toolCalls.map(({ id, name, arguments: input = {} }) => {
        // Counts calls with an id of their own too: for no id, "x" and no id, the results are
        // "call-1", "x" and "call-3".
        this.toolCalls += 1;
        return {
          type: "tool-call",
          id: ToolCallId(id ?? `call-${this.toolCalls}`),
          name,
          arguments: typeof input === "string" ? input : JSON.stringify(input),
        } as const;
      }),
    ];
  }
}

function* chunksOf(content: readonly ContentBlock[], answer: ScriptedAnswer): Generator<StreamChunk> {
  for (const [index, block] of content.entries()) {
    yield { type: "block-start", index, blockType: block.type };
    if (block.type === "text") yield { type: "text-delta", index, text: block.text };
    if (block.type === "reasoning") yield { type: "reasoning-delta", index, text: block.text };
    if (block.type === "tool-call") {
      const { id, name } = block;
      // The arguments go out whole in one delta, malformed text included.
      yield { type: "tool-call-delta", index, id, name, argumentsDelta: block.arguments };
    }
    yield { type: "block-end", index, block };
  }
  yield { type: "usage", usage: answer.usage ?? { inputTokens: 10, outputTokens: 5 } };
  // One tool call among the blocks is enough to end with "tool-calls", unless the answer sets its
  // own finish.
  const callsTools = content.some((block) => block.type === "tool-call");
  yield { type: "finish", reason: answer.finish ?? { kind: callsTools ? "tool-calls" : "stop" } };
}

/** Each tool call has one result before anybody else speaks. */
function assertCallsAnswered(messages: readonly ModelMessage[]): void {
  const open = new Set<string>();
  for (const message of messages) {
    if (message.role === "tool") {
      // `delete` gives false for an id that isn't open, so a second result for the same call is
      // refused as well.
      if (open.delete(message.toolCallId)) continue;
      throw new LlmError(`the result of ${message.toolCallId} answers no open tool call`, "INVALID_REQUEST");
    }
    // Leaves the loop with the set still filled, so the error at the end names the calls.
    if (open.size > 0) break;
    if (message.role !== "assistant") continue;
    for (const block of message.content) if (block.type === "tool-call") open.add(block.id);
  }
  if (open.size === 0) return;
  throw new LlmError(`these tool calls have no result: ${[...open].join(", ")}`, "INVALID_REQUEST");
}
