import { type ChildProcess, spawn } from "node:child_process";

/** It reads a line when the tool has ended. The end of its input means that the server is gone. */
const WATCH = 'read -r _ || kill -s KILL -- "-$1"';

/**
 * Has a tool end even with a server that is killed, which can't do that itself: a shell watches in its place. Call what
 * it returns once the tool has ended. On Windows such a tool goes on until its own end.
 */
export function endWithServer({ pid }: ChildProcess): () => void {
  if (pid === undefined || process.platform === "win32") return () => undefined;
  const watch = spawn("/bin/sh", ["-c", WATCH, "sh", String(pid)], {
    env: {},
    // A signal to the server's group, such as Ctrl+C, has to leave it alive.
    detached: true,
    stdio: ["pipe", "ignore", "ignore"],
  });
  // Without it the tool works all the same.
  for (const part of [watch, watch.stdin]) part.on("error", () => undefined);
  watch.unref();
  return () => void watch.stdin.end("\n");
}
