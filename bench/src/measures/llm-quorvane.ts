/*
 * Compares an adapter and block assembler reading a streamed answer of 20,000 deltas with an event
 * parser and JSON.parse reading the same bytes. The answer is encoded and cut once, when the
 * module loads, and each run reuses the pieces. While the measure is prepared, the global fetch
 * serves them from memory; its end restores the real one and disposes of the context.
 */
import { BlockAssembler, type CallOptions } from "@quorvane-ai/kiv-llm";
import { QuorvaneAdapter, type QuorvaneConnection, resolveAdapterOptions } from "@quorvane-ai/kiv-llm-quorvane";
import { Context } from "@quorvane-ai/trellon";
import { createParser } from "eventsource-parser";
import type { Measure } from "../measure.ts";

const DELTAS = 20_000;
const CHUNK_BYTES = 16_384;

/**
 * The type goes on the event line and into the JSON as well. The floor reads just the data, so it
 * needs no event name.
 */
const event = (type: string, members: object): string =>
  `event: ${type}\ndata: ${JSON.stringify({ type, ...members })}\n\n`;

const answer = new TextEncoder().encode(
  [
    event("message_start", { message: { usage: { input_tokens: 10, output_tokens: 1 } } }),
    event("content_block_start", { index: 0, content_block: { type: "text", text: "" } }),
    ...Array.from({ length: DELTAS }, (_, place) =>
      event("content_block_delta", { index: 0, delta: { type: "text_delta", text: ` word${place}` } }),
    ),
    event("content_block_stop", { index: 0 }),
    event("message_delta", { delta: { stop_reason: "end_turn" }, usage: { output_tokens: DELTAS } }),
    event("message_stop", {}),
  ].join(""),
);
/**
 * The cuts ignore where events end, so both sides must carry an unfinished event over to the next
 * piece. The last piece may be shorter than the others.
 */
const pieces = Array.from({ length: Math.ceil(answer.length / CHUNK_BYTES) }, (_, place) =>
  answer.subarray(place * CHUNK_BYTES, (place + 1) * CHUNK_BYTES),
);

export const measures: Measure[] = [
  {
    name: "20,000 deltas of an answer, against parser and JSON.parse",
    limit: 5,
    prepare() {
      const root = new Context();
      const { fetch } = globalThis;
      // Each request needs a fresh response, because its stream is used up after one reading.
      globalThis.fetch = async () => new Response(ReadableStream.from(pieces));
      // The credential comes after the spread, so it wins over one that the resolved options may
      // bring. No real key is needed, since the replaced fetch ignores the request.
      const connection: QuorvaneConnection = {
        ...resolveAdapterOptions({}, { layers: [], get: () => undefined }),
        credential: { kind: "api-key", key: "key" },
      };
      // Both ways to a connection give the same ready object, so connecting adds next to nothing
      // to the timing.
      const route = { name: "Quorvane", latest: () => connection, connect: async () => connection };
      const adapter = new QuorvaneAdapter(root, route);
      return {
        floor: parseAll,
        work: () => assembleAll(adapter, connection),
        end: () => {
          globalThis.fetch = fetch;
          return root.fiber.dispose();
        },
      };
    },
  },
];

function parseAll(): unknown {
  const events: unknown[] = [];
  const parser = createParser({ onEvent: ({ data }) => events.push(JSON.parse(data)) });
  const decoder = new TextDecoder();
  // The decoder and the parser both keep state between pieces, so one of each has to serve the
  // whole answer, with the pieces in order.
  for (const piece of pieces) parser.feed(decoder.decode(piece, { stream: true }));
  return events;
}

async function assembleAll(adapter: QuorvaneAdapter, connection: QuorvaneConnection): Promise<unknown> {
  const options: CallOptions = { provider: "quorvane", model: "quorvane-1", messages: [] };
  const assembler = new BlockAssembler();
  // Takes in each chunk as it arrives, so the time covers the adapter's reading and the building
  // of the blocks.
  for await (const chunk of adapter.generate(options, connection)) assembler.push(chunk);
  return assembler.blocks();
}
