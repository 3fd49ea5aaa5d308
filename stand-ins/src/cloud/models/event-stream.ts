import { setTimeout as sleep } from "node:timers/promises";

/** Answers with each chunk as a server-sent event, `delayMs` apart, and with nothing more once the caller has gone. */
export function sseOf(chunks: readonly unknown[], delayMs: number, signal: AbortSignal): Response {
  const events = [...chunks.map((chunk) => JSON.stringify(chunk)), "[DONE]"].map((line) => `data: ${line}\n\n`);
  const encoder = new TextEncoder();
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const event = signal.aborted ? undefined : events.shift();
      if (event === undefined) return controller.close();
      controller.enqueue(encoder.encode(event));
      if (delayMs > 0) await sleep(delayMs);
    },
  });
  return new Response(body, { headers: { "content-type": "text/event-stream" } });
}
