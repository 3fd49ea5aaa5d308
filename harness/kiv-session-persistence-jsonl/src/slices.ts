import { setImmediate } from "node:timers/promises";

/** Runs a quick task for each item, so many in one go. In between, others get their turn. */
export async function mapInSlices<Item, Result>(
  items: readonly Item[],
  sliceLength: number,
  task: (item: Item) => Result,
  signal?: AbortSignal,
): Promise<Result[]> {
  const results: Result[] = [];
  for (let start = 0; start < items.length; start += sliceLength) {
    if (start > 0) await setImmediate();
    signal?.throwIfAborted();
    for (const item of items.slice(start, start + sliceLength)) results.push(task(item));
  }
  return results;
}
