import { randomBytes } from "node:crypto";
import { WireCallIds } from "@quorvane-ai/kiv-llm/wire";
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

type CutShort = "length" | "refusal";

/** For a call that came without an id. */
export function newCallId(): string {
  return `call_${randomBytes(12).toString("hex")}`;
}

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
  private readonly callIds = new WireCallIds();
  private events: AnswerEvent[] = [];
  /** The kind of the block that `write` has open, which is its key too. */
  private writing: "text" | "thinking" | undefined;
  private ending: { readonly cutShort?: CutShort } | undefined;

  constructor(model: Model) {
    this.model = model;
  }

  start(key: unknown, begun: AnswerBlock): void {
    if (this.open.has(key)) throw malformed("a block begins twice");
    if (begun.type === "tool-call" && (begun.id === "" || begun.name === "")) {
      throw malformed("a tool call has no id or no name");
    }
    // The results of two calls that shared an id could be swapped.
    const block = begun.type === "tool-call" ? { ...begun, id: this.callIds.forCall(begun.id) } : begun;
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

  /** For wires that don't mark their blocks: one lasts until words of the other kind come, or `endWriting`. */
  write(kind: "text" | "thinking", text: string, signature = ""): void {
    if (text !== "" && this.writing !== kind) {
      this.endWriting();
      this.writing = kind;
      this.start(kind, kind === "text" ? { type: kind, text: "" } : { type: kind, thinking: "" });
    }
    this.append(kind, text);
    const draft = signature === "" ? undefined : this.open.get(kind);
    if (draft !== undefined) draft.signature = signature;
  }

  endWriting(): void {
    if (this.writing !== undefined) this.end(this.writing);
    this.writing = undefined;
  }

  /** The closing event has come, but the usage may still follow it. */
  finishAtEnd(cutShort?: CutShort): void {
    this.ending = { cutShort: this.ending?.cutShort ?? cutShort };
  }

  /** The provider has no more to say. Without a closing event the answer stays unfinished. */
  endOfStream(): void {
    if (this.ending !== undefined) this.finish(this.ending.cutShort);
  }

  finish(cutShort?: CutShort): void {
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
  const signed = signature !== "" && { signature };
  if (start.type === "text") return { ...start, text: words, ...signed };
  if (start.type === "tool-call") return { ...start, arguments: words || "{}", ...signed };
  return { ...start, thinking: words, ...signed };
}
