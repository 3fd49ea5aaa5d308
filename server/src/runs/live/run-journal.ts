import { redactOutboundText, type JsonValue } from "@plenvaro/contracts";
import type { RunEvent, RunOutput } from "@plenvaro/contracts/runs";
import { cutText, isReadOnlyToolName } from "@plenvaro/contracts/text";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import { DraftMask, OMITTED } from "./draft-mask.ts";

type EventOf<Type> = Extract<RunEvent, { type: Type }>;

/** A model may write any amount into a name or an input, and the log is kept for good. */
const LONGEST_NAME = 100;
const LONGEST_INPUT = 2000;
const MOST_MEMBERS = 30;

export interface JournalOptions {
  append(type: string, payload: object): void;
  isOffered(tool: string): boolean;
}

/** What the event log keeps of a runtime's events: never a draft's words, nor its recipients. */
export class RunJournal {
  readonly drafts = new DraftMask();
  private readonly options: JournalOptions;
  /** A message waits for the next event, which may be the call that hands in the draft that it quotes. */
  private heldText: string | undefined;

  constructor(options: JournalOptions) {
    this.options = options;
  }

  take(event: RunEvent): void {
    if (event.type === "tool.call" && this.mayHoldDraft(event)) this.drafts.remember(event.input);
    this.flush();
    if (event.type === "text.delta") {
      this.heldText = event.text;
      return;
    }
    const { type, ...payload } = this.masked(event);
    this.options.append(type, payload);
  }

  flush(): void {
    const text = this.heldText;
    this.heldText = undefined;
    if (text !== undefined) this.options.append("text.delta", { text: this.hide(text) });
  }

  /** Redacted first: a secret with a gap in it would no longer be recognised. */
  hide(text: string): string {
    return this.drafts.hide(redactOutboundText("answer", text));
  }

  hideOutput(output: RunOutput): RunOutput {
    return output.kind === "answer" ? { ...output, text: this.hide(output.text) } : output;
  }

  private masked(event: RunEvent): RunEvent {
    if (event.type === "tool.call") {
      return { ...event, call_id: nameOf(event.call_id), tool: nameOf(event.tool), input: this.inputOf(event) };
    }
    if (event.type === "tool.result") {
      // The lines after a refusal's first go into the draft's faults, one by one.
      const reason = event.reason?.split("\n", 1)[0];
      return { ...event, call_id: nameOf(event.call_id), ...(reason !== undefined && { reason: this.hide(reason) }) };
    }
    return event.type === "progress" ? { ...event, note: this.hide(event.note) } : event;
  }

  private mayHoldDraft({ tool, input }: EventOf<"tool.call">): boolean {
    return !isReadOnlyToolName(tool) || !this.options.isOffered(tool) || !isJsonObject(input) || "body" in input;
  }

  private inputOf(call: EventOf<"tool.call">): JsonValue {
    const { input } = call;
    if (!this.mayHoldDraft(call) && JSON.stringify(input).length <= LONGEST_INPUT) return this.hideIn(input);
    const names = Object.keys(isJsonObject(input) ? input : {}).slice(0, MOST_MEMBERS);
    return Object.fromEntries(names.map((name) => [nameOf(name), OMITTED]));
  }

  private hideIn(value: JsonValue): JsonValue {
    if (typeof value === "string") return this.hide(value);
    if (Array.isArray(value)) return value.map((entry) => this.hideIn(entry));
    if (!isJsonObject(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, this.hideIn(member ?? null)]));
  }
}

function nameOf(name: string): string {
  return name.length <= LONGEST_NAME ? name : cutText(redactOutboundText("answer", name), LONGEST_NAME);
}
