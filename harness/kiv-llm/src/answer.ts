import { waitFor } from "@quorvane-ai/kiv-util-values";
import { normalizeLlmFailure } from "./failure.ts";
import { LlmError } from "./llm-error.ts";
import type { FinishReason, StreamChunk } from "./stream-chunk.ts";

/** An adapter's answer as callers get it: it never throws, and ends with one `finish`, at once when the signal fires. */
export async function* answerOf(
  start: () => Promise<AsyncIterable<StreamChunk>>,
  signal: AbortSignal | undefined,
): AsyncGenerator<StreamChunk, void, undefined> {
  let chunks: AsyncIterator<StreamChunk> | undefined;
  let failure: unknown;
  try {
    signal?.throwIfAborted();
    chunks = (await waitFor(start(), signal))[Symbol.asyncIterator]();
    for (;;) {
      const next = await waitFor(chunks.next(), signal);
      if (next.done === true) throw new LlmError("the model's answer broke off", "TRANSPORT");
      yield next.value;
      if (next.value.type === "finish") return;
    }
  } catch (error) {
    failure = error;
  } finally {
    const closed = close(chunks);
    // An adapter that ignores the signal would hold the caller up.
    if (signal?.aborted !== true) await closed;
  }
  yield { type: "finish", reason: reasonOf(failure, signal) };
}

async function close(chunks: AsyncIterator<StreamChunk> | undefined): Promise<void> {
  try {
    await chunks?.return?.();
  } catch {
    // The answer is over. How its stream ends changes nothing any more.
  }
}

function reasonOf(error: unknown, signal: AbortSignal | undefined): FinishReason {
  const failure = normalizeLlmFailure(error);
  if (signal?.aborted !== true) return { kind: "error", failure };
  if (failure.code === "ABORTED") return { kind: "aborted", failure };
  return { kind: "aborted", failure: new LlmError("the model call was aborted", "ABORTED").failure };
}
