import type { ChildProcess } from "node:child_process";
import { killTree } from "@plenvaro/core/command-line";

export type ToolEnd =
  | { how: "exited"; code: number }
  /** Somebody else ended it. */
  | { how: "killed" }
  /** There is no such program. */
  | { how: "missing" }
  | { how: "timeout" }
  | { how: "cancelled" };

export interface Limits {
  timeoutMs: number;
  signal?: AbortSignal | undefined;
}

/** For the last of what a tool has printed, once it has exited. */
const DRAIN_MS = 1_000;

/** Waits for a tool. When its time is up or the signal fires, it is ended with all that it has started. */
export async function endOf(child: ChildProcess, { timeoutMs, signal }: Limits): Promise<ToolEnd> {
  const deadline = AbortSignal.timeout(timeoutMs);
  const stop = signal ? AbortSignal.any([signal, deadline]) : deadline;
  // A program that the tool leaves behind, such as a browser or a daemon, can hold its streams open for ever.
  const letGo = (): void => {
    child.stdout?.destroy();
    child.stderr?.destroy();
  };
  const end = (): void => {
    killTree(child, { signal: "SIGKILL" });
    letGo();
  };
  let draining: NodeJS.Timeout | undefined;
  child.on("exit", () => (draining = setTimeout(letGo, DRAIN_MS)));
  const { promise, resolve, reject } = Promise.withResolvers<ToolEnd>();
  child.on("error", (error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") resolve({ how: "missing" });
    else reject(error);
  });
  child.on("close", (code) => resolve(code === null ? { how: "killed" } : { how: "exited", code }));
  if (stop.aborted) end();
  stop.addEventListener("abort", end, { once: true });
  try {
    const ended = await promise;
    if (!stop.aborted || ended.how === "missing") return ended;
    return { how: signal?.aborted ? "cancelled" : "timeout" };
  } finally {
    clearTimeout(draining);
    stop.removeEventListener("abort", end);
  }
}
