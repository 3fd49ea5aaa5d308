/*
 * Sends one conversation to a model and turns the server-sent events that come back into answer
 * events. The model's protocol builds the request and gives a reader that fills a shared draft.
 * Frames are cut from the text, parsed and read in order, and after each batch the draft hands
 * over what it has gathered. Since this is a generator, nothing is sent until the consumer asks
 * for the first batch.
 */
import { ErrorSanitizer, wellFormedJson } from "@quorvane-ai/kiv-llm/wire";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { createParser } from "eventsource-parser";
import { type Answer, AnswerDraft, type AnswerEvent } from "./answer.ts";
import { malformed, ModelClientError, refusal } from "./client-error.ts";
import type { Conversation } from "./conversation.ts";
import { endpointUrl, fetchTexts, LONGEST_DOCUMENT } from "./http.ts";
import { parseObject } from "./json-members.ts";
import { keyHeaders } from "./key-headers.ts";
import type { Model, ProtocolId } from "./model.ts";
import type { CallOptions, Protocol } from "./protocol.ts";

/** The events of an answer, as many at a time as have arrived. The last one is "done". */
export type AnswerStream = AsyncGenerator<readonly AnswerEvent[], void, undefined>;

/**
 * A protocol's module is loaded when a model first needs it. Azure's id shares the protocol object
 * of the plain responses API.
 */
const PROTOCOLS: Readonly<Record<ProtocolId, () => Promise<Protocol>>> = {
  "anthropic-messages": async () => (await import("./protocols/messages.ts")).anthropicMessages,
  "openai-responses": async () => (await import("./protocols/responses.ts")).openaiResponses,
  "openai-completions": async () => (await import("./protocols/completions.ts")).openaiCompletions,
  "google-generative-ai": async () => (await import("./protocols/gemini.ts")).googleGenerativeAi,
  "azure-openai-responses": async () => (await import("./protocols/responses.ts")).openaiResponses,
  "openai-codex-responses": async () => (await import("./protocols/responses.ts")).codexResponses,
};

/** How chat completions end a stream, and some endpoints any other. It is no closing event. */
const END_MARK = "[DONE]";

/** Asks a model once. It fails with a `ModelClientError`, or with the reason of the caller's signal. */
export async function* streamAnswer(model: Model, conversation: Conversation, options: CallOptions = {}): AnswerStream {
  const protocol = await PROTOCOLS[model.api]();
  const { path, headers, body } = protocol.request(model, conversation, options);
  const secrets = secretsOf(options);
  // Later headers win: the caller's replace the protocol's, and those the key's. The caller's
  // names are lower-cased so that "Content-Type" replaces the default instead of standing beside
  // it.
  const texts = fetchTexts({
    ...options,
    url: endpointUrl(addressOf(model), path),
    headers: {
      accept: "text/event-stream",
      "content-type": "application/json",
      ...keyHeaders(model.api, options.apiKey),
      ...headers,
      ...lowerCased(options),
    },
    body: wellFormedJson(options.editPayload?.(body) ?? body),
    secrets,
  });
  const draft = new AnswerDraft(model);
  const read = protocol.reader(draft);
  // The caller sees the wire event before it is read, so even one that reports a failure reaches
  // it. The failure's words go through the sanitizer with the request's secrets, since a provider
  // may echo a key.
  const take = (event: JsonObject): void => {
    options.onWireEvent?.(event);
    const failure = read(event);
    if (failure !== undefined) throw refusal(failure.status, new ErrorSanitizer(secrets).sanitize(failure.words));
  };
  for await (const frames of framesOf(texts)) {
    try {
      for (const frame of frames) {
        if (frame === END_MARK) draft.endOfStream();
        else take(eventOf(frame));
        // Frames that follow the closing event in the same batch are dropped.
        if (draft.isFinished) break;
      }
    } catch (error) {
      // What came before the fault doesn't depend on how the network has packed it.
      yield draft.takeEvents();
      throw error;
    }
    const { isFinished } = draft;
    yield draft.takeEvents();
    if (isFinished) return;
  }
  // Without an end mark, the close of the stream has to serve as one; the draft decides whether it
  // has enough to be finished.
  draft.endOfStream();
  if (!draft.isFinished) throw endedEarly();
  yield draft.takeEvents();
}

/** The whole answer. `onEvent` is called as it streams. */
export async function collectAnswer(stream: AnswerStream, onEvent?: (event: AnswerEvent) => void): Promise<Answer> {
  for await (const events of stream) {
    for (const event of events) {
      // Returning here also closes the generator. The "done" event itself isn't passed to onEvent.
      if (event.type === "done") return event.answer;
      onEvent?.(event);
    }
  }
  throw endedEarly();
}

async function* framesOf(texts: AsyncIterable<string>): AsyncGenerator<readonly string[], void, undefined> {
  let frames: string[] = [];
  let pending = 0;
  const parser = createParser({
    onEvent: ({ data }) => {
      // Proxies keep a connection alive with empty events.
      if (data !== "") frames.push(data);
    },
  });
  for await (const text of texts) {
    parser.feed(text);
    // Counts the characters since a read last completed a frame: reads of 300 and 200 without one
    // make 500, and the next frame sets it back to 0. This bounds how much an event without an end
    // can pile up.
    pending = frames.length > 0 ? 0 : pending + text.length;
    if (pending > LONGEST_DOCUMENT) throw malformed("an event has no end");
    if (frames.length === 0) continue;
    yield frames;
    // A new array, because the consumer may still hold the one just yielded.
    frames = [];
  }
}

function addressOf({ baseUrl, provider }: Model): string {
  // An address that still contains a "{" counts as missing, like one without http or https.
  if (/^\s*https?:\/\/[^{]+$/i.test(baseUrl)) return baseUrl;
  throw new ModelClientError(`The provider "${provider}" has no address. Set its base URL.`, "NO_ADDRESS");
}

function eventOf(frame: string): JsonObject {
  const event = parseObject(frame);
  if (event === undefined) throw malformed("an event is no JSON object");
  return event;
}

function endedEarly(): ModelClientError {
  return new ModelClientError("the stream ended before its closing event", "TRANSPORT");
}

function lowerCased({ headers = {} }: CallOptions): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
}

/** A configured header may hold a key under any name. */
function secretsOf({ apiKey = "", headers = {} }: CallOptions): string[] {
  return [apiKey, ...Object.values(headers)];
}
