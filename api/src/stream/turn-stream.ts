/*
 * Relays one turn into the body of an HTTP response, one `data:` event for each frame the port
 * writes. The relay and the cancellation share `isOpen`, which guards the stream, and `departure`,
 * which tells the port to stop.
 */
import type { Actor } from "@plenvaro/contracts";

export interface TurnPort<Input, Frame> {
  /** Settles when the turn has ended. */
  turn(actor: Actor, input: Input, write: (frame: Frame) => void, signal: AbortSignal): Promise<void>;
}

const encoder = new TextEncoder();

/** Answers at once, and sends the turn's frames as server-sent events. A client that leaves aborts the turn. */
export function turnStream<Input, Frame>(
  port: TurnPort<Input, Frame>,
  actor: Actor,
  input: Input,
  trace_id: string,
): Response {
  const departure = new AbortController();
  let isOpen = true;

  async function relay(stream: ReadableStreamDefaultController<Uint8Array>): Promise<void> {
    const write = (frame: unknown): void => {
      // Enqueuing on a cancelled stream throws, so a frame that the turn still writes after the
      // client left is dropped.
      if (isOpen) stream.enqueue(encoder.encode(`data: ${JSON.stringify(frame)}\n\n`));
    };
    try {
      await port.turn(actor, input, write, departure.signal);
    } catch (error) {
      // The status has already been sent as a success, so a failure can only be told as a last
      // frame.
      write({ type: "error", message: (error instanceof Error && error.message) || String(error) });
    }
    if (isOpen) stream.close();
    isOpen = false;
  }

  const frames = new ReadableStream<Uint8Array>({
    start: (stream) => void relay(stream),
    cancel() {
      // Before the abort, whose listeners run synchronously and may still write.
      isOpen = false;
      departure.abort();
    },
  });
  return new Response(frames, {
    headers: {
      "content-type": "text/event-stream; charset=utf-8",
      "cache-control": "no-cache, no-transform",
      connection: "keep-alive",
      "X-Trace-Id": trace_id,
    },
  });
}
