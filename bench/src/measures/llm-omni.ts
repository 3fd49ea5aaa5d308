/*
 * Streams a long generated answer through an adapter, once for each of four wire formats, and
 * compares that with just splitting the same bytes into events and parsing their JSON. No network
 * is involved: the global fetch is replaced with one that answers from memory. The answer is
 * encoded and cut before the timing, and both sides read the same pieces. The end of a measure
 * puts the real fetch back, so the measures must not overlap.
 */
import { BlockAssembler } from "@quorvane-ai/kiv-llm";
import { Config, OmniAdapter, profileReader } from "@quorvane-ai/kiv-llm-omni";
import { Context } from "@quorvane-ai/trellon";
import { createParser } from "eventsource-parser";
import type { Measure } from "../measure.ts";

const DELTAS = 20_000;
const CHUNK_BYTES = 16_384;

/**
 * The callback wraps one text in the shape of its wire, so each format carries the same words,
 * from " word0" to " word19999".
 */
const deltas = (eventOf: (text: string) => object): object[] =>
  Array.from({ length: DELTAS }, (_, place) => eventOf(` word${place}`));

/** The events of one long answer on each kind of wire. */
const ANSWERS: Record<string, () => object[]> = {
  "anthropic-messages": () => [
    { type: "message_start", message: { usage: { input_tokens: 10, output_tokens: 1 } } },
    { type: "content_block_start", index: 0, content_block: { type: "text", text: "" } },
    ...deltas((text) => ({ type: "content_block_delta", index: 0, delta: { type: "text_delta", text } })),
    { type: "content_block_stop", index: 0 },
    { type: "message_delta", delta: { stop_reason: "end_turn" }, usage: { output_tokens: DELTAS } },
    { type: "message_stop" },
  ],
  "openai-completions": () => [
    ...deltas((content) => ({ choices: [{ index: 0, delta: { content }, finish_reason: null }] })),
    { choices: [{ index: 0, delta: {}, finish_reason: "stop" }] },
  ],
  "openai-responses": () => [
    { type: "response.output_item.added", output_index: 0, item: { type: "message" } },
    ...deltas((delta) => ({ type: "response.output_text.delta", output_index: 0, content_index: 0, delta })),
    { type: "response.completed", response: { status: "completed" } },
  ],
  "google-generative-ai": () => [
    ...deltas((text) => ({ candidates: [{ content: { role: "model", parts: [{ text }] } }] })),
    { candidates: [{ finishReason: "STOP" }] },
  ],
};

/**
 * The key of each answer is also the api given to the provider, so the adapter reads the format
 * that the pieces are written in.
 */
export const measures: Measure[] = Object.entries(ANSWERS).map(([api, answer]) => ({
  name: `20,000 deltas through ${api} and the adapter, against parser and JSON.parse`,
  limit: 3,
  prepare() {
    const pieces = piecesOf(answer());
    // Kept for the end. If a second measure prepared before this one had ended, it would save the
    // replacement as if it were the real fetch.
    const { fetch } = globalThis;
    // A body can be read just once, so each call gets a new response and stream over the same
    // pieces.
    globalThis.fetch = async () => new Response(ReadableStream.from(pieces));
    const root = new Context();
    const { providers } = Config({ providers: { local: { api, baseURL: "http://127.0.0.1", models: [{ id: "m" }] } } });
    const adapter = new OmniAdapter(
      root,
      profileReader(
        () => providers.get(),
        () => [],
      ),
    );
    return {
      floor: () => parseAll(pieces),
      work: () => assembleAll(adapter),
      end: () => {
        globalThis.fetch = fetch;
        return root.fiber.dispose();
      },
    };
  },
}));

function piecesOf(events: readonly object[]): Uint8Array[] {
  // The events are joined before they are cut, so a piece can end in the middle of an event, as it
  // can on a real connection. The blank line after each one marks its end.
  const bytes = new TextEncoder().encode(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""));
  return Array.from({ length: Math.ceil(bytes.length / CHUNK_BYTES) }, (_, place) =>
    bytes.subarray(place * CHUNK_BYTES, (place + 1) * CHUNK_BYTES),
  );
}

function parseAll(pieces: readonly Uint8Array[]): unknown {
  const events: unknown[] = [];
  const parser = createParser({ onEvent: ({ data }) => events.push(JSON.parse(data)) });
  const decoder = new TextDecoder();
  // With the stream option the decoder holds back a character that is cut off at the end of a
  // piece and completes it with the next.
  for (const piece of pieces) parser.feed(decoder.decode(piece, { stream: true }));
  return events;
}

async function assembleAll(adapter: OmniAdapter): Promise<void> {
  const call = await adapter.prepareCall("local", "m");
  let deltaCount = 0;
  const assembler = new BlockAssembler();
  for await (const chunk of call.stream({ provider: "local", model: "m", messages: [] })) {
    assembler.push(chunk);
    if (chunk.type === "text-delta") deltaCount += 1;
  }
  // Each delta sent has to come out as a chunk of its own. An adapter that dropped or merged some
  // would do less work, so a different count fails the run.
  if (deltaCount !== DELTAS) throw new Error(`only ${deltaCount} deltas came through`);
}
