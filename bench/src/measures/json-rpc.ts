/*
 * Compares the time a line transport needs to deliver 100,000 notifications with that of parsing
 * the same lines directly. The lines are built once, then joined and cut into buffers, so neither
 * side pays for making them.
 */
import { Readable, Writable } from "node:stream";
import { JsonRpcLineTransport } from "@quorvane-ai/kiv-sdk-protocol";
import type { Measure } from "../measure.ts";

const COUNT = 100_000;
const CHUNK_BYTES = 65_536;

/**
 * Resolves at the last expected notification, not at the end of the stream. If one got lost, the
 * promise would stay pending.
 */
function hearAll(chunks: Buffer[]): Promise<void> {
  return new Promise((resolve) => {
    let heard = 0;
    const transport = new JsonRpcLineTransport(Readable.from(chunks), new Writable());
    transport.onNotification(() => {
      heard += 1;
      if (heard === COUNT) resolve();
    });
    transport.start();
  });
}

export const measures: Measure[] = [
  {
    name: "100,000 JSON-RPC notifications / JSON.parse of their lines",
    limit: 3,
    prepare() {
      const lines = Array.from({ length: COUNT }, (_, index) =>
        JSON.stringify({
          jsonrpc: "2.0",
          method: "session.event",
          params: {
            sessionId: "session-1",
            event: { seq: index, type: "assistant/message", data: { text: "a few words" } },
          },
        }),
      );
      const text = Buffer.from(lines.map((line) => `${line}\n`).join(""));
      // The cuts fall at fixed byte offsets, so a line may begin in one chunk and end in the next,
      // and the transport has to join it.
      const chunks = Array.from({ length: Math.ceil(text.length / CHUNK_BYTES) }, (_, index) =>
        text.subarray(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES),
      );
      return { floor: () => lines.forEach((line) => JSON.parse(line)), work: () => hearAll(chunks) };
    },
  },
];
