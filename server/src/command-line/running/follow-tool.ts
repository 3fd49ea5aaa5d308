import type { ChildProcess } from "node:child_process";
import { stripVTControlCharacters } from "node:util";
import { eachLine, type LineOptions } from "./lines.ts";
import { endOf, type ToolEnd } from "./tool-end.ts";

export interface FollowOptions extends LineOptions {
  timeoutMs: number;
  signal: AbortSignal;
  /** Gets it without terminal codes. */
  onLine: (line: string) => void;
}

/** An installation prints some hundred kilobytes. */
const MOST_OUTPUT = 4 * 1024 * 1024;

/** Waits for a tool whose output a person watches, and gives all its lines. One that prints without end is ended. */
export async function followTool(
  child: ChildProcess,
  { timeoutMs, signal, onLine, isPrompt }: FollowOptions,
): Promise<{ end: ToolEnd; lines: string[] }> {
  const lines: string[] = [];
  const overflow = new AbortController();
  let room = MOST_OUTPUT;
  const take = (raw: string): void => {
    room -= raw.length + 1;
    if (room < 0) return overflow.abort();
    const line = stripVTControlCharacters(raw);
    lines.push(line);
    onLine(line);
  };
  eachLine(child, take, { isPrompt });
  const end = await endOf(child, { timeoutMs, signal: AbortSignal.any([signal, overflow.signal]) });
  return { end: overflow.signal.aborted && !signal.aborted ? { how: "killed" } : end, lines };
}
