import type { ModelRefusal, RawAnswer, Redirect, ToolUse, Words } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";

export type { ModelRefusal, ToolUse, Words };

/** Each wire reports them in its own way. */
export interface TokenCounts {
  /** Every token of the prompt, the cached ones too. */
  readonly input: number;
  readonly output: number;
  readonly cached: number;
  readonly cacheWrite: number;
}

/** What the model says, on whichever wire it is asked. A wire takes the members that it can carry. */
export interface ModelAnswer {
  readonly reasoning?: Words;
  /** Also the transcript of a recording. */
  readonly text?: Words;
  /** Their ids are "call_1", "call_2" and so on over all answers, unless they bring their own. */
  readonly toolCalls?: readonly ToolUse[];
  /** By default 10 tokens in and 5 out. */
  readonly usage?: Partial<TokenCounts>;
  /** The answer reached the output cap, or the model declined. */
  readonly stop?: "length" | "refusal";
  /**
   * How it ends: as a whole, or after the content without the end marks ("cut"), with a broken connection ("reset"),
   * with an error event ("error"), or not at all until the client leaves ("stall").
   */
  readonly end?: "whole" | "cut" | "reset" | "error" | "stall";
  /** Pages that the model found with its web search. Each is cited after a line of its own. */
  readonly citations?: readonly { readonly line: string; readonly url: string; readonly title?: string }[];
  /** Embeddings. By default one for each input, made from its digest. */
  readonly vectors?: readonly (readonly number[])[];
  /** More members of a transcription, such as `segments`, `duration` and `language`. */
  readonly transcription?: JsonObject;
  /** Pictures in base64. An image endpoint gives one pixel by default. */
  readonly images?: readonly string[];
  /** The rows of a decision by question id. By default the first option, the lowest score, and yes. */
  readonly decisions?: Readonly<Record<string, JsonObject>>;
}

/** An answer whose body is written out, for what a wire wouldn't say by itself. */
export interface JsonAnswer {
  readonly json: JsonValue;
  /** By default 200. */
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
}

export type ServerAnswer = ModelAnswer | ModelRefusal | JsonAnswer | Redirect | RawAnswer;

/** An answer with its defaults filled in. */
export interface Reply extends ModelAnswer {
  readonly toolCalls: readonly (ToolUse & { readonly id: string })[];
  readonly usage: TokenCounts;
}

export function argumentsText({ arguments: input = {} }: ToolUse): string {
  return typeof input === "string" ? input : JSON.stringify(input);
}

/** Real arguments come in pieces that are no JSON by themselves. */
export function argumentPieces(call: ToolUse): string[] {
  const characters = Array.from(argumentsText(call));
  const middle = Math.ceil(characters.length / 2);
  return [characters.slice(0, middle).join(""), characters.slice(middle).join("")];
}
