import type { Executor } from "./executor.ts";

/** Applies what is due at once, and then regularly. Gives the way to end that; it waits for what has begun. */
export function applyRegularly(
  executor: Executor,
  report: (error: unknown) => void,
  everyMs = 5_000,
): () => Promise<void> {
  const passes = new Set<Promise<void>>();
  const pass = (): void => {
    const running = executor
      .applyDue()
      .then(() => undefined, report)
      .finally(() => passes.delete(running));
    passes.add(running);
  };
  pass();
  const timer = setInterval(pass, everyMs).unref();
  return async () => {
    clearInterval(timer);
    await Promise.all(passes);
  };
}
