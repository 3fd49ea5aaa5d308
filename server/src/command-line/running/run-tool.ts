import type { Readable } from "node:stream";
import { decodeConsoleText, startTool, type Variables } from "@plenvaro/core/command-line";
import { consoleCodePage } from "./code-page.ts";
import { endOf, type Limits, type ToolEnd } from "./tool-end.ts";

export interface RunOptions extends Limits {
  /** It has to exist: a missing one looks like a missing program. */
  cwd?: string;
  env: Variables;
  /** Of each stream. A tool that prints more is ended. */
  maxBytes: number;
}

export interface FinishedRun {
  end: ToolEnd;
  stdout: string;
  stderr: string;
}

/** Runs a tool to its end. It throws before anything has started when an argument can't be passed on. */
export async function runTool(
  bin: string,
  args: readonly string[],
  { maxBytes, cwd, env, signal, ...limits }: RunOptions,
): Promise<FinishedRun> {
  const child = startTool(bin, args, { ...(cwd !== undefined && { cwd }), env, stdio: ["ignore", "pipe", "pipe"] });
  const overflow = new AbortController();
  const [stdout, stderr] = [child.stdout, child.stderr].map((stream) => collect(stream, maxBytes, overflow));
  const end = await endOf(child, {
    ...limits,
    signal: AbortSignal.any([overflow.signal, ...(signal ? [signal] : [])]),
  });
  const codePage = await consoleCodePage();
  const textOf = (chunks: Buffer[] = []): string => decodeConsoleText(Buffer.concat(chunks), codePage);
  return { end, stdout: textOf(stdout), stderr: textOf(stderr) };
}

function collect(stream: Readable | null, maxBytes: number, overflow: AbortController): Buffer[] {
  const chunks: Buffer[] = [];
  let room = maxBytes;
  stream?.on("data", (chunk: Buffer) => {
    chunks.push(chunk.subarray(0, Math.max(room, 0)));
    room -= chunk.length;
    if (room < 0) overflow.abort();
  });
  return chunks;
}
