import type { ChildProcess } from "node:child_process";
import { stripVTControlCharacters } from "node:util";
import { killTree } from "@plenvaro/core/command-line";

export interface ToolOutput {
  /** Without colours and empty lines. */
  lines: string[];
  /** Its exit code, or the name of the signal that ended it. */
  exit: number | string | null;
}

/** Waits for the end of a tool, which comes early once the signal fires. */
export function outputLines(child: ChildProcess, signal: AbortSignal): Promise<ToolOutput> {
  return new Promise((resolve, reject) => {
    let text = "";
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding("utf8").on("data", (chunk: string) => (text += chunk));
    }
    const end = (): void => killTree(child, { signal: "SIGKILL" });
    if (signal.aborted) end();
    signal.addEventListener("abort", end, { once: true });
    child.on("error", reject);
    child.on("close", (code, endSignal) => {
      signal.removeEventListener("abort", end);
      const lines = stripVTControlCharacters(text)
        .split(/\r?\n/)
        .map((line) => line.trim());
      resolve({ lines: lines.filter((line) => line !== ""), exit: code ?? endSignal });
    });
  });
}
