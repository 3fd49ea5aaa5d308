import type { ChildProcess } from "node:child_process";

export interface LineOptions {
  /** Whether an unfinished line already says all that it will, as a question does that waits for a key. */
  isPrompt?: ((unfinished: string) => boolean) | undefined;
}

/** What prints on without a line break is handed over in pieces. */
const LONGEST_LINE = 1024 * 1024;

/** Hands over what a tool prints, line by line. Both of its streams make one text, as they do in a terminal. */
export function eachLine(child: ChildProcess, onLine: (line: string) => void, { isPrompt }: LineOptions = {}): void {
  let unfinished = "";
  const take = (text: string): void => {
    const lines = (unfinished + text).split("\n");
    unfinished = lines.pop() ?? "";
    for (const line of lines) onLine(line);
    if (unfinished.length > LONGEST_LINE || (unfinished !== "" && isPrompt?.(unfinished))) finish();
  };
  const finish = (): void => {
    const line = unfinished;
    unfinished = "";
    if (line !== "") onLine(line);
  };
  for (const stream of [child.stdout, child.stderr]) stream?.setEncoding("utf8").on("data", take);
  child.on("close", finish);
}
