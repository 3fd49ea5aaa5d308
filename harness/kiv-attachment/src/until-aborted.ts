import { waitFor } from "@quorvane-ai/kiv-util-values";

/** The items of a source up to the moment the signal fires, even if the source is silent then. */
export async function* untilAborted<T>(
  source: AsyncIterable<T> | Iterable<T>,
  signal?: AbortSignal,
): AsyncGenerator<T, void, undefined> {
  const items = Symbol.asyncIterator in source ? source[Symbol.asyncIterator]() : source[Symbol.iterator]();
  let isDone = false;
  try {
    while (!isDone) {
      const next = await waitFor(Promise.resolve(items.next()), signal);
      if (next.done) isDone = true;
      else yield next.value;
    }
  } finally {
    // A silent source answers this only when it speaks again, which may be never. What it says then is of no interest.
    if (!isDone) Promise.try(() => items.return?.()).catch(() => undefined);
  }
}
