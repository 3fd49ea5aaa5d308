import { malformed } from "./client-error.ts";
import type { AnswerBlock, AssistantMessage } from "./conversation.ts";
import type { Model } from "./model.ts";

/** No token is in two of these counts. */
export interface Usage {
  readonly input: number;
  readonly output: number;
  readonly cacheRead: number;
  readonly cacheWrite: number;
}

export type StopReason = "stop" | "tool-use" | "length" | "refusal";

export interface Answer {
  readonly message: AssistantMessage;
  readonly usage: Usage;
  readonly stopReason: StopReason;
}

/** `index` is the block's place in the answer. A block starts empty, and its deltas add up to its words. */
export type AnswerEvent =
  | { readonly type: "block-start" | "block-end"; readonly index: number; readonly block: AnswerBlock }
  | { readonly type: "delta"; readonly index: number; readonly of: AnswerBlock["type"]; readonly text: string }
  | { readonly type: "done"; readonly answer: Answer };

interface BlockDraft {
  readonly index: number;
  readonly start: AnswerBlock;
  words: string;
  signature: string;
}

/** An answer in the making. A protocol fills it, and names each block by a key of its own wire. */
export class AnswerDraft {
  usage: Usage = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  private readonly model: Model;
  private readonly open = new Map<unknown, BlockDraft>();
  private readonly content: AnswerBlock[] = [];
  private events: AnswerEvent[] = [];

  constructor(model: Model) {
    this.model = model;
  }

  start(key: unknown, block: AnswerBlock): void {
    if (this.open.has(key)) throw malformed("a block begins twice");
    if (block.type === "tool-call" && (block.id === "" || block.name === "")) {
      throw malformed("a tool call has no id or no name");
    }
    const index = this.content.push(block) - 1;
    this.open.set(key, { index, start: block, words: "", signature: "" });
    this.events.push({ type: "block-start", index, block });
  }

  /** Like `sign` and `end`, it passes over a key that was never started: such a block is of a kind we don't know. */
  append(key: unknown, text: string): void {
    const draft = this.open.get(key);
    if (draft === undefined || text === "") return;
    draft.words += text;
    this.events.push({ type: "delta", index: draft.index, of: draft.start.type, text });
  }

  sign(key: unknown, signature: string): void {
    const draft = this.open.get(key);
    if (draft !== undefined) draft.signature += signature;
  }

  /** `whole` counts for a block whose words came without deltas. */
  end(key: unknown, whole = ""): void {
    const draft = this.open.get(key);
    if (draft === undefined) return;
    if (draft.words === "") this.append(key, whole);
    this.open.delete(key);
    const block = finishedBlock(draft);
    this.content[draft.index] = block;
    this.events.push({ type: "block-end", index: draft.index, block });
  }

  finish(cutShort?: "length" | "refusal"): void {
    for (const key of this.open.keys()) this.end(key);
    const { content, usage, model } = this;
    const stopReason = cutShort ?? (content.some(({ type }) => type === "tool-call") ? "tool-use" : "stop");
    const message: AssistantMessage = { role: "assistant", api: model.api, model: model.id, content };
    this.events.push({ type: "done", answer: { message, usage, stopReason } });
  }

  get isFinished(): boolean {
    return this.events.at(-1)?.type === "done";
  }

  /** What has happened since the last time. */
  takeEvents(): AnswerEvent[] {
    const { events } = this;
    this.events = [];
    return events;
  }
}

function finishedBlock({ start, words, signature }: BlockDraft): AnswerBlock {
  if (start.type === "text") return { ...start, text: words };
  if (start.type === "tool-call") return { ...start, arguments: words || "{}" };
  return { ...start, thinking: words, ...(signature !== "" && { signature }) };
}
