import type { Context } from "./context.ts";
import type { ContextTree } from "./tree.ts";

export type Listener = (this: unknown, ...args: unknown[]) => unknown;

/** One registration of a listener. */
export interface ListenerRecord {
  readonly ctx: Context;
  readonly callback: Listener;
  readonly global: boolean;
}

export function addListener(tree: ContextTree, name: PropertyKey, record: ListenerRecord, prepend = false): void {
  const records = tree.listeners.get(name) ?? [];
  tree.listeners.set(name, prepend ? [record, ...records] : [...records, record]);
}

/** Calls each listener with a `next` that runs those after it, and in the end the inner step. */
export function runChain(callbacks: Listener[], target: unknown, args: unknown[], inner: () => unknown): unknown {
  const run = (position: number): unknown => {
    const callback = callbacks[position];
    if (!callback) return inner();
    let called = false;
    const next = (): unknown => {
      if (called) throw new Error("next() called multiple times");
      called = true;
      return run(position + 1);
    };
    return Reflect.apply(callback, target, [...args, next]);
  };
  return run(0);
}
