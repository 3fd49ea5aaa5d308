/*
 * Inspects processes through the bound system calls and ends them through a tree terminator; both
 * can be passed in. A process is known by its pid together with its start time, which is checked
 * before `signalProcess` ends a tree, so a reused pid is not hit. `signalGroup` makes no such
 * check.
 */
import { type TreeTermination, taskkill } from "../process-tree.ts";
import type { ProcessIdentity, ProcessInspector, ProcessSnapshot } from "./inspector.ts";
import { processTree } from "./process-table.ts";
import { loadWindowsProcesses, type WindowsProcesses } from "./windows-processes.ts";

export class WindowsProcessInspector implements ProcessInspector {
  private readonly system: WindowsProcesses;
  private readonly terminateTree: TreeTermination;

  constructor(system = loadWindowsProcesses(), terminateTree: TreeTermination = taskkill) {
    this.system = system;
    this.terminateTree = terminateTree;
  }

  /** Windows has no such groups: the shell stands for all that runs in its terminal. */
  foregroundPgid(shellPid: number): number {
    return shellPid;
  }

  isStdinWaiting(): boolean {
    return false;
  }

  isAlive({ pid, started }: ProcessIdentity): boolean {
    const state = this.system.state(pid);
    return state !== undefined && state.active && state.started === started;
  }

  snapshot(): ProcessSnapshot {
    const { system } = this;
    // Listed at the first call of `tree` and reused by later ones. The state of each process is
    // still read afresh, and one that can't be read drops out of the tree.
    let processes: ReturnType<WindowsProcesses["list"]> | undefined;
    return {
      tree: (rootPid) =>
        processTree((processes ??= system.list()), rootPid).flatMap(({ pid }) => {
          const state = system.state(pid);
          return state ? [{ pid, started: state.started }] : [];
        }),
      session: () => [],
      alive: (identity) => this.isAlive(identity),
    };
  }

  /**
   * SIGKILL passes true to the terminator, every other signal false.
   */
  signalGroup(pgid: number, signal: NodeJS.Signals): void {
    this.terminateTree(pgid, signal === "SIGKILL");
  }

  signalProcess(identity: ProcessIdentity, signal: NodeJS.Signals): void {
    if (this.isAlive(identity)) this.terminateTree(identity.pid, signal === "SIGKILL");
  }
}
