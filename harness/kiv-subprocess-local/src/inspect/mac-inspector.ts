/*
 * Answers questions about processes by running `ps` and parsing its text. Nothing is kept between
 * calls: each liveness check reads the whole process table anew, and so does the inherited
 * `signalProcess`, which asks `isAlive` first.
 */
import { execFileSync } from "node:child_process";
import type { ProcessIdentity } from "./inspector.ts";
import { PosixProcessInspector } from "./posix-inspector.ts";
import { PosixProcessSnapshot, type ProcessRow } from "./process-table.ts";

/** Runs the system's `ps` and answers what it prints. */
type Ps = (args: string[]) => string;

const runPs: Ps = (args) => execFileSync("/bin/ps", args, { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] });

export class MacProcessInspector extends PosixProcessInspector {
  private readonly ps: Ps;

  constructor(ps = runPs) {
    super();
    this.ps = ps;
  }

  foregroundPgid(shellPid: number): number | undefined {
    try {
      const group = Number(this.ps(["-o", "tpgid=", "-p", String(shellPid)]).trim());
      // Empty output becomes 0 through `Number("")`, so the test for a positive number rejects it
      // along with 0 and -1.
      return Number.isSafeInteger(group) && group > 0 ? group : undefined;
    } catch {
      // The shell has ended.
      return undefined;
    }
  }

  isStdinWaiting(): boolean {
    return false;
  }

  isAlive(identity: ProcessIdentity): boolean {
    return this.snapshot().alive(identity);
  }

  snapshot(): PosixProcessSnapshot {
    return macProcessTable(this.ps);
  }
}

function macProcessTable(ps: Ps): PosixProcessSnapshot {
  const rows: ProcessRow[] = [];
  let complete = true;
  for (const line of ps(["-axo", "pid=,ppid=,lstart="]).split("\n")) {
    // The start time contains spaces, so it takes the rest of the line. It is kept as text, since
    // identities are only compared for equality.
    const [, pid, parentPid, started] = /^\s*(\d+)\s+(\d+)\s+(.*\S)\s*$/.exec(line) ?? [];
    if (started) rows.push({ pid: Number(pid), parentPid: Number(parentPid), started });
    else if (line.trim() !== "") complete = false;
  }
  return new PosixProcessSnapshot(rows, complete);
}
