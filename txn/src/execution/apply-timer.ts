import type { Executor } from "./executor.ts";

/**
 * Applies what is due at once, and then regularly. The function that it returns stops that: it waits for what is being
 * applied, and leaves the cards that still wait for their turn approved.
 */
export function applyRegularly(
  executor: Executor,
  report: (error: unknown) => void,
  everyMs = 5_000,
): () => Promise<void> {
  const passes = new Set<Promise<void>>();
  const stopping = new AbortController();
  const pass = (): void => {
    const running = executor
      .applyDue(undefined, stopping.signal)
      .then(() => undefined, report)
      .finally(() => passes.delete(running));
    passes.add(running);
  };
  pass();
  const timer = setInterval(pass, everyMs).unref();
  return async () => {
    clearInterval(timer);
    stopping.abort();
    await Promise.all(passes);
  };
}
