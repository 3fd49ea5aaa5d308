import { AsyncLocalStorage } from "node:async_hooks";
import { randomUUID } from "node:crypto";

export interface TraceScope {
  /** The id holds for everything that `fn` starts, also after an `await`. */
  run<Result>(trace_id: string, fn: () => Result): Result;
  /** For what outlives the request that happened to start it, such as a module's timers. */
  outside<Result>(fn: () => Result): Result;
  current(): string | undefined;
}

export function createAsyncTraceScope(): TraceScope {
  const storage = new AsyncLocalStorage<string | undefined>();
  return {
    run: (trace_id, fn) => storage.run(trace_id, fn),
    outside: (fn) => storage.run(undefined, fn),
    current: () => storage.getStore(),
  };
}

export function newTraceId(): string {
  return `trc_${randomUUID().replaceAll("-", "")}`;
}
