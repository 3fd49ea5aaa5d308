/**
 * Runs a task for each item, so many at once. The results keep the order of the items, and of several failures the one
 * of the earliest item is thrown: which answer comes first decides nothing.
 *
 * Tasks start in groups, not one whenever another has ended: waking a thread for a single call costs more than the call.
 */
export async function mapLimited<Item, Result>(
  items: readonly Item[],
  concurrency: number,
  task: (item: Item) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result[]> {
  const results: Result[] = [];
  for (let start = 0; start < items.length; start += concurrency) {
    signal?.throwIfAborted();
    for (const outcome of await Promise.allSettled(items.slice(start, start + concurrency).map(task))) {
      if (outcome.status === "rejected") throw outcome.reason;
      results.push(outcome.value);
    }
  }
  return results;
}
