import type { CompletionDelta } from "@plenvaro/model-gateway";
import type { NewMessage } from "../chat/records.ts";
import type { ToolOutcome } from "./toolbox.ts";
import type { Sink } from "./turn.ts";

const TAG_START = "<remember";
const TAG_END = "</remember>";

/** One answer while it is written, over as many model calls as its tools need. The listener sees no remember tag. */
export class AnswerDraft {
  readonly fields: Pick<NewMessage, "model" | "notices" | "credits" | "dispatches" | "fanout"> = {};
  private readonly sink: Sink;
  /** What the finished calls said, as the model wrote it. */
  private readonly written: string[] = [];
  /** What the listener has of the running call, and what is kept from them because it may be a tag. */
  private shown = "";
  private held = "";

  constructor(sink: Sink) {
    this.sink = sink;
  }

  /** With its tags. */
  get text(): string {
    return this.written.join("\n\n");
  }

  readonly hear = (delta: CompletionDelta): void => {
    if (delta.type === "reasoning") return this.sink(delta);
    if (delta.type === "text") return this.show(delta.text);
    this.shown = this.held = "";
    this.sink(delta);
    // The listener has dropped the earlier calls' text too, which still holds.
    const { visible } = splitAtTags(this.text);
    if (visible !== "") this.sink({ type: "text", text: visible });
  };

  /** Ends the running call with its whole text. */
  settle(text: string): void {
    // A wire that reads each answer as one document has streamed nothing.
    if (this.shown === "" && this.held === "") this.show(text);
    if (!this.held.toLowerCase().startsWith(TAG_START)) this.send(this.held);
    this.shown = this.held = "";
    if (text.trim() !== "") this.written.push(text);
  }

  /** Ends the running call with what the listener got of it. */
  breakOff(): void {
    this.settle(this.shown);
  }

  /** For the listener, and to stay with the answer. */
  note(text: string): void {
    if (this.fields.notices?.includes(text)) return;
    this.fields.notices = [...(this.fields.notices ?? []), text];
    this.sink({ type: "notice", text });
  }

  charge(credits: number | undefined): void {
    if (credits !== undefined) this.fields.credits = Number(((this.fields.credits ?? 0) + credits).toFixed(4));
  }

  attach({ dispatches, fanout }: ToolOutcome): void {
    if (dispatches?.length) this.fields.dispatches = [...(this.fields.dispatches ?? []), ...dispatches];
    if (fanout) this.fields.fanout = fanout;
  }

  private show(piece: string): void {
    const { visible, rest } = splitAtTags(this.held + piece);
    this.held = rest;
    this.send(visible);
  }

  private send(text: string): void {
    if (text === "") return;
    const followsEarlierCall = this.shown === "" && this.written.length > 0;
    this.shown += text;
    this.sink({ type: "text", text: followsEarlierCall ? `\n\n${text}` : text });
  }
}

/** The text without its whole tags, up to where one has begun or may be beginning. */
export function splitAtTags(text: string): { visible: string; rest: string } {
  const standsAt = (index: number, mark: string): boolean =>
    mark.startsWith(text.slice(index, index + mark.length).toLowerCase());
  let visible = "";
  let from = 0;
  let tagStart: number | undefined;
  for (let index = text.indexOf("<"); index >= 0; index = text.indexOf("<", index + 1)) {
    if (tagStart === undefined && standsAt(index, TAG_START)) {
      tagStart = index;
    } else if (tagStart !== undefined && index + TAG_END.length <= text.length && standsAt(index, TAG_END)) {
      visible += text.slice(from, tagStart);
      from = index + TAG_END.length;
      tagStart = undefined;
    }
  }
  return { visible: visible + text.slice(from, tagStart), rest: text.slice(tagStart ?? text.length) };
}
