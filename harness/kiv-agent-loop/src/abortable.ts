import { waitFor } from "@quorvane-ai/kiv-util-values";

/** Settles with the operation, or fails as soon as the signal fires. The operation itself goes on. */
export async function raceAbort<Result>(
  operation: PromiseLike<Result>,
  signal: AbortSignal | undefined,
  id: string,
): Promise<Result> {
  try {
    return await waitFor(operation, signal);
  } catch (error) {
    if (signal?.aborted === true && error === signal.reason) throw abortError(signal, id);
    throw error;
  }
}

/** The same, but the operation doesn't start after an abort. A result that comes too late is released. */
export async function raceAbortCall<Result>(
  operation: () => Result | PromiseLike<Result>,
  signal: AbortSignal | undefined,
  id: string,
  releaseAbandoned?: (abandoned: Result) => unknown,
): Promise<Result> {
  if (signal?.aborted === true) throw abortError(signal, id);
  const running = Promise.resolve().then(operation);
  try {
    return await raceAbort(running, signal, id);
  } catch (error) {
    // Nobody waits any more for what comes late, nor for its failure.
    running.then(releaseAbandoned).catch(() => undefined);
    throw error;
  }
}

function abortError(signal: AbortSignal, id: string): Error {
  const reason: unknown = signal.reason;
  return Error.isError(reason) ? reason : new Error(`agent "${id}" creation aborted`, { cause: reason });
}
