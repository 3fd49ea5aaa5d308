/*
 * Reads a server-sent event stream into JSON objects whose `type` has been checked. Bytes are
 * decoded and fed to the parser, which collects complete frames; each batch goes to the caller as
 * an iterable that parses a frame only when it is taken. Whatever breaks the format becomes an
 * LlmError with the code MALFORMED_RESPONSE, also through `record` and `text`, with which callers
 * can check members of an event.
 */
import { LlmError } from "@quorvane-ai/kiv-llm";
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import { createParser, type EventSourceMessage } from "eventsource-parser";

const LONGEST_EVENT = 32 * 1024 * 1024;

/**
 * The events of an answer, as many at a time as have arrived. They are read one by one as the caller takes them, so that
 * a malformed one doesn't take along those before it. `activity` is called for comments too.
 */
export async function* parseSse(
  body: ReadableStream<Uint8Array>,
  activity: () => void,
): AsyncGenerator<Iterable<JsonObject>, void, undefined> {
  let frames: EventSourceMessage[] = [];
  const parser = createParser({
    onEvent: (frame) => frames.push(frame),
    onComment: activity,
    maxBufferSize: LONGEST_EVENT,
    // Other parser errors are passed over. This one is thrown from within `feed()` and so ends the
    // loop below.
    onError: ({ type }) => {
      if (type === "max-buffer-size-exceeded") throw malformed("Quorvane Messages SSE: an event has no end");
    },
  });
  const decoder = new TextDecoder();
  for await (const bytes of body) {
    // With `stream`, a character whose bytes are split between two chunks is held back until the
    // rest arrives.
    parser.feed(decoder.decode(bytes, { stream: true }));
    if (frames.length === 0) continue;
    activity();
    yield eventsOf(frames);
    // A new array instead of emptying the old one, which the iterable just yielded may still be
    // reading.
    frames = [];
  }
}

function* eventsOf(frames: readonly EventSourceMessage[]): Generator<JsonObject, void, undefined> {
  for (const frame of frames) yield eventOf(frame);
}

function eventOf({ event: name, data }: EventSourceMessage): JsonObject {
  const event = record(jsonOf(data), "event");
  // The event name is optional, but if there is one it must agree with the `type` in the data.
  if (typeof event.type !== "string" || (name !== undefined && name !== event.type)) {
    throw malformed("Quorvane Messages SSE event type mismatch");
  }
  return event;
}

function jsonOf(text: string): JsonValue {
  try {
    return JSON.parse(text) as JsonValue;
  } catch (cause) {
    throw malformed("Quorvane Messages SSE contains invalid JSON", cause);
  }
}

export function record(value: JsonValue | undefined, name: string): JsonObject {
  if (isJsonObject(value)) return value;
  throw malformed(`Quorvane Messages SSE: ${name} is not an object`);
}

export function text(value: JsonValue | undefined, name: string): string {
  if (typeof value === "string") return value;
  throw malformed(`Quorvane Messages SSE: ${name} is not a text`);
}

export function malformed(message: string, cause?: unknown): LlmError {
  return new LlmError(message, "MALFORMED_RESPONSE", { cause });
}
