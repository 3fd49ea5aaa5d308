/*
 * Turns a chat endpoint's answer, streamed as server-sent events or sent as one JSON document,
 * into a ProviderCompletion. Both sorts pass chunk by chunk through one Draft, which gathers text,
 * reasoning, refusal and tool call fragments in order of arrival. Only when the chunks end is the
 * draft checked and converted, so tool arguments are parsed whole. Deltas go to the caller at
 * once, which means that text may have been shown from an answer that fails later.
 */
import { randomUUID } from "node:crypto";
import type { JsonObject } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import { createParser } from "eventsource-parser";
import type { ProviderCompletion, ProviderRequest, TokenUsage } from "../call.ts";
import { CONTENT_REFUSED, OUTPUT_CUT_OFF, ProviderError } from "../errors.ts";
import { estimatedUsage } from "../spending/cost.ts";
import { numberOf, objectOf, objectsOf, stringOf, tokensOf } from "./answer-fields.ts";
import type { ToolCall } from "./chat-message.ts";
import { type EndpointAnswer, parseAnswer } from "./endpoint.ts";

/** Finish reasons with which an endpoint ends, in good form, an answer that it couldn't complete. */
const GAVE_UP = /error|insufficient/;

/** An answer as far as it has arrived. */
interface Draft {
  text: string;
  reasoning: string;
  refusal: string;
  /**
   * `arguments` is raw JSON text, since a fragment may stop anywhere in it.
   */
  calls: { index?: number; id: string; name: string; arguments: string }[];
  finish: string;
  /**
   * The latest report, which replaces the one before and isn't added to it.
   */
  usage?: TokenUsage;
}

/** Goes by what came, not by what was asked for: some endpoints answer a streaming request with one document. */
export async function readChatAnswer(
  answer: EndpointAnswer,
  request: ProviderRequest,
  toolNames: ReadonlyMap<string, string>,
): Promise<ProviderCompletion> {
  const draft: Draft = { text: "", reasoning: "", refusal: "", calls: [], finish: "" };
  const streamed = answer.headers.get("content-type")?.includes("text/event-stream");
  let done = false;
  let hasChoices = false;
  for await (const chunk of streamed ? chunksOf(answer) : [await answer.json()]) {
    done = chunk === "[DONE]";
    if (chunk === "[DONE]") break;
    if (chunk.error) throw failureIn(chunk.error, answer.mask);
    // One chunk with a choice is enough: others may carry nothing but usage.
    hasChoices ||= objectsOf(chunk.choices).length > 0;
    takeChunk(draft, chunk, request.on_delta);
  }
  // Either the end marker or a finish reason proves a stream complete. With neither, the
  // connection may have closed in mid-sentence. A whole document needs no such proof, because a
  // cut one fails to parse.
  if (streamed && !done && !draft.finish) {
    throw new ProviderError("the stream ended before the answer was complete", { usage: draft.usage });
  }
  if (!hasChoices) throw new ProviderError("the provider's answer has no choices", { usage: draft.usage });
  // Has to come before completionOf, which would return the partial text as a good answer.
  if (GAVE_UP.test(draft.finish)) throw new ProviderError("the provider gave up in mid-answer", { usage: draft.usage });
  return completionOf(draft, request, toolNames, answer.mask);
}

/**
 * Cached tokens are read from the first of three places that isn't null or missing, so a reported
 * 0 stands. They are a part of the input: with 1000 prompt tokens and 600 cached, costOf charges
 * 400 as fresh.
 */
export function chatUsageOf(usage: JsonObject): TokenUsage {
  const details = objectOf(usage.prompt_tokens_details);
  const written = tokensOf(details.cache_write_tokens);
  return {
    input_tokens: tokensOf(usage.prompt_tokens),
    output_tokens: tokensOf(usage.completion_tokens),
    cached_tokens: tokensOf(details.cached_tokens ?? usage.prompt_cache_hit_tokens ?? usage.cached_tokens),
    ...(written > 0 && { cache_write_tokens: written }),
  };
}

async function* chunksOf(answer: EndpointAnswer): AsyncGenerator<JsonObject | "[DONE]"> {
  // The parser's callback can't yield, so events wait here until the feed returns. An event split
  // between two reads stays in the parser until its rest arrives.
  const arrived: string[] = [];
  const parser = createParser({ onEvent: (event) => arrived.push(event.data.trim()) });
  for await (const text of answer.texts()) {
    parser.feed(text);
    // Events with empty data are skipped, as parseAnswer would throw on them.
    for (const event of arrived.splice(0)) if (event) yield event === "[DONE]" ? event : parseAnswer(event);
  }
}

function takeChunk(draft: Draft, chunk: JsonObject, on_delta: ProviderRequest["on_delta"]): void {
  // Only the first choice is read. A chunk without choices still gets its usage taken.
  const [choice = {}] = objectsOf(chunk.choices);
  const usage = chunk.usage ?? choice.usage;
  if (isJsonObject(usage)) draft.usage = chatUsageOf(usage);
  draft.finish ||= stringOf(choice.finish_reason);

  const piece = objectOf(choice.delta ?? choice.message);
  const reasoning = stringOf(piece.reasoning_content ?? piece.reasoning);
  const text = stringOf(piece.content);
  draft.reasoning += reasoning;
  draft.text += text;
  draft.refusal += stringOf(piece.refusal);
  // In a whole message the position in the list serves as index, which keeps two calls apart even
  // if they share an id.
  for (const [index, call] of objectsOf(piece.tool_calls).entries()) {
    // The calls of a whole message are whole, whatever their ids.
    takeCallFragment(draft, choice.delta ? call : { ...call, index });
  }
  if (reasoning) on_delta?.({ type: "reasoning", text: reasoning });
  if (text) on_delta?.({ type: "text", text });
}

/** Fragments of a call share its index. Some endpoints number none, or all alike; there a new id starts a new call. */
function takeCallFragment({ calls }: Draft, fragment: JsonObject): void {
  const index = numberOf(fragment.index);
  const id = stringOf(fragment.id);
  // Missing indexes equal each other, so unnumbered fragments go to the latest unnumbered call.
  // Fragments with id "a", no id and id "b" thus make two calls, the first holding the arguments
  // of two fragments.
  let call = calls.findLast((earlier) => earlier.index === index);
  if (!call || (id && call.id && id !== call.id)) calls.push((call = { index, id, name: "", arguments: "" }));
  const { name, arguments: input } = objectOf(fragment.function);
  call.id ||= id;
  call.name ||= stringOf(name);
  // Arguments sent as an object are turned back into text, so that completionOf parses one form.
  call.arguments += isJsonObject(input) ? JSON.stringify(input) : stringOf(input);
}

/** An error in an answer that began with 200. */
function failureIn(error: unknown, mask: (text: string) => string): ProviderError {
  const { message, code, status } = objectOf(error);
  // A `code` may be a word, which becomes NaN and fails both comparisons, while "429" gives 429.
  // Without a number from 400 to 599 the status stays undefined.
  const known = [status, code].map(Number).find((number) => number >= 400 && number < 600);
  // Masked before it is cut, since half a key might no longer be recognised.
  const words = mask(stringOf(message) || JSON.stringify(error));
  return new ProviderError(`provider error: ${cutText(words, 200)}`, { status: known });
}

function completionOf(
  draft: Draft,
  request: ProviderRequest,
  toolNames: ReadonlyMap<string, string>,
  mask: (text: string) => string,
): ProviderCompletion {
  const { text, reasoning, refusal, finish } = draft;
  const usage =
    draft.usage ?? estimatedUsage(request, text + reasoning + draft.calls.map((call) => call.arguments).join(""));
  // A refusal wins over any text that came with it. The error carries the usage, so that the
  // tokens can still be booked.
  if (refusal || finish === "content_filter") {
    const why = cutText(mask(refusal), 200) || "content_filter";
    throw new ProviderError(`the model refused to answer: ${why}`, { code: CONTENT_REFUSED, usage });
  }
  const tool_calls = draft.calls.map(({ id, name, arguments: written }): ToolCall => {
    // Under this key the caller gets unreadable arguments as raw text. After a cut by the output
    // limit there is no key, so half-written arguments fail below.
    const key = finish === "length" ? undefined : request.bad_arguments_key;
    const input = inputOf(written) ?? (key && { [key]: written });
    // Tool results refer to a call by its id, so a missing one is made up. A name that the map
    // doesn't know passes unchanged.
    if (input) return { id: id || `call_${randomUUID()}`, name: toolNames.get(name) ?? name, input };
    // Run with half its arguments, or none, a tool would do something that the model never asked for.
    const fault = finish === "length" ? "was cut off by the output limit" : "has arguments that are no JSON object";
    // One unusable call fails the whole answer, even if its other calls are sound.
    throw new ProviderError(`the model's call of ${cutText(mask(name), 64)} ${fault}`, {
      usage,
      code: finish === "length" ? OUTPUT_CUT_OFF : undefined,
    });
  });
  return { text, usage, ...(tool_calls.length > 0 && { tool_calls }), ...(reasoning && { reasoning }) };
}

/**
 * No argument text counts as an empty object, as for a tool without parameters.
 */
function inputOf(written: string): JsonObject | undefined {
  try {
    return parseAnswer(written.trim() || "{}");
  } catch {
    // The caller knows the tool and why the answer ended, and says it better.
    return undefined;
  }
}
