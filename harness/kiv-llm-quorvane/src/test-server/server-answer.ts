import type { JsonObject } from "@quorvane-ai/kiv-util-values";

/** A text in one piece, or piece by piece as it is to stream. An asynchronous one can make the reader wait. */
export type Words = string | Iterable<string> | AsyncIterable<string>;

export interface ToolUse {
  readonly name: string;
  /** A text stands for itself, so that it can be malformed. */
  readonly arguments?: JsonObject | string;
  /** By default "toolu_1", "toolu_2" and so on over all answers. */
  readonly id?: string;
}

export interface ModelAnswer {
  readonly reasoning?: Words;
  readonly text?: Words;
  readonly toolCalls?: readonly ToolUse[];
  /** More content blocks, as the API writes them. */
  readonly blocks?: readonly JsonObject[];
  readonly usage?: JsonObject;
  /** By default what the content implies. */
  readonly stopReason?: string;
  /** What the API says about a refusal. */
  readonly stopDetails?: JsonObject;
  /** How many comment lines come before the content. */
  readonly comments?: number;
  /**
   * How it ends: as a whole, or after the content without the end marks ("cut"), with a broken connection ("reset"), or
   * not at all until the client leaves ("stall").
   */
  readonly end?: "whole" | "cut" | "reset" | "stall";
}

/** An error answer. */
export interface ModelRefusal {
  readonly status: number;
  readonly type?: string;
  readonly message: string;
  readonly headers?: Readonly<Record<string, string>>;
}

export interface Redirect {
  readonly redirect: string;
}

/** The text of the event stream itself. */
export interface RawAnswer {
  readonly raw: Words;
}

export type ServerAnswer = ModelAnswer | ModelRefusal | Redirect | RawAnswer;

export async function* piecesOf(words: Words): AsyncGenerator<string, void, undefined> {
  if (typeof words === "string") yield words;
  else yield* words;
}

export async function wholeOf(words: Words): Promise<string> {
  return (await Array.fromAsync(piecesOf(words))).join("");
}
