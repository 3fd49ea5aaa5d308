/*
 * Tries a command out with its streams ignored, and turns a failed start, a non-zero exit and a
 * timeout alike into false.
 */
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { spawn } from "node:child_process";

/** Whether a command line exits with 0 in time. */
export function succeeds([program, ...args]: readonly string[], timeoutMs: number): Promise<boolean> {
  if (program === undefined) return Promise.resolve(false);
  return new Promise((resolve) => {
    // Node turns a longer delay into 1 ms, which would kill the child at once.
    const timeout = Math.min(timeoutMs, MAX_TIMER_DELAY_MS);
    const child = spawn(program, args, {
      env: childEnv(),
      stdio: "ignore",
      timeout,
      killSignal: "SIGKILL",
      windowsHide: true,
    });
    child.once("error", () => resolve(false));
    // After a kill the code is null, so a timeout gives false.
    child.once("exit", (code) => resolve(code === 0));
  });
}
