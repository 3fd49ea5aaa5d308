import { spawnSync } from "node:child_process";
import { join } from "node:path";
import type { ContainmentOwner } from "./containment.ts";

const TASKKILL_TIMEOUT_MS = 5000;

/** Ends a Windows process with all that descends from it. Without `force` it is asked to close. */
export type TreeTermination = (pid: number, force: boolean) => void;

/** Owns the tree below a child on Windows. It is within reach for as long as the child itself runs. */
export class ProcessTreeOwner implements ContainmentOwner {
  private readonly pid: number;
  private readonly rootEnd: Promise<void>;
  private readonly terminateTree: TreeTermination;
  private gone = false;

  constructor(pid: number, rootEnd: Promise<unknown>, terminateTree: TreeTermination) {
    this.pid = pid;
    this.terminateTree = terminateTree;
    this.rootEnd = rootEnd.then(() => {
      this.gone = true;
    });
  }

  signal(signal: NodeJS.Signals): void {
    if (!this.gone) this.terminateTree(this.pid, signal === "SIGKILL");
  }

  waitForExit(): Promise<void> {
    return this.rootEnd;
  }

  terminateForHostExit(): void {
    this.signal("SIGKILL");
  }
}

/** The system's own program by its full path: a bare name would also be looked for in the working directory. */
export function taskkill(pid: number, force: boolean): void {
  const program = join(process.env["SystemRoot"] ?? "C:\\Windows", "System32", "taskkill.exe");
  // The exit code is ignored: after a failure, the processes show as survivors.
  spawnSync(program, ["/PID", String(pid), "/T", ...(force ? ["/F"] : [])], {
    stdio: "ignore",
    timeout: TASKKILL_TIMEOUT_MS,
    windowsHide: true,
  });
}
