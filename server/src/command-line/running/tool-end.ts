import type { ChildProcess } from "node:child_process";
import { killTree } from "@plenvaro/core/command-line";
import { endWithServer } from "./end-with-server.ts";

export type ToolEnd =
  | { how: "exited"; code: number }
  /** Somebody else ended it. */
  | { how: "killed" }
  /** There is no such program. */
  | { how: "missing" }
  | { how: "timeout" }
  | { how: "cancelled" };

export interface Limits {
  /** Absent for one that goes on until it is stopped. */
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
  /** What it starts may go on without it, as a daemon does. */
  leavesDaemon?: boolean | undefined;
}

/** For the last of what a tool has printed, once it has exited. */
const DRAIN_MS = 1_000;

/** Waits for a tool. All that it has started ends with it, also when its time is up, the signal fires or the server dies. */
export async function endOf(child: ChildProcess, { timeoutMs, signal, leavesDaemon }: Limits): Promise<ToolEnd> {
  const deadline = timeoutMs === undefined ? [] : [AbortSignal.timeout(timeoutMs)];
  const stop = AbortSignal.any([...deadline, ...(signal ? [signal] : [])]);
  // A program that the tool leaves behind can hold its streams open for ever.
  const letGo = (): void => {
    child.stdout?.destroy();
    child.stderr?.destroy();
  };
  const end = (): void => {
    killTree(child, { signal: "SIGKILL" });
    letGo();
  };
  const hasEnded = endWithServer(child);
  let draining: NodeJS.Timeout | undefined;
  // After a moment in which the server was busy, what has come meanwhile is read first.
  child.on("exit", () => (draining = setTimeout(() => setImmediate(letGo), DRAIN_MS)));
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
    // A browser leads a group of its own, so it stays. Windows can't tell the children of a process that is gone.
    if (!leavesDaemon && process.platform !== "win32") killTree(child, { signal: "SIGKILL" });
    hasEnded();
  }
}
