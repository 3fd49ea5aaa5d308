import { sleep } from "@quorvane-ai/kiv-util-values";
import type { ProcessIdentity, ProcessInspector, ProcessSnapshot } from "../inspect/inspector.ts";
import type { PseudoTerminal } from "./pseudo-terminal.ts";

const POLL_MS = 25;

/** The shell of a terminal and all that was started in it, also what has left the shell's tree since. */
export class TerminalRange {
  private readonly terminal: PseudoTerminal;
  /** Absent when the platform didn't tell. Then the shell can only be reached through its terminal. */
  private readonly shell: ProcessIdentity | undefined;
  private readonly inspector: ProcessInspector;
  private readonly graceMs: number;
  private tracked: ProcessIdentity[] = [];
  private shellEnded = false;

  constructor(terminal: PseudoTerminal, inspector: ProcessInspector, graceMs: number) {
    this.terminal = terminal;
    this.inspector = inspector;
    this.graceMs = graceMs;
    this.shell = identify(terminal.pid, inspector);
    void terminal.done.then(() => {
      this.shellEnded = true;
    });
  }

  /** Ends them with SIGTERM, then SIGKILL, and returns those that survive. */
  async stopDescendants(): Promise<ProcessIdentity[]> {
    const asked = this.descendants(this.inspector.snapshot());
    this.signal(asked, "SIGTERM");
    const stubborn = await this.waitFor(asked);
    const killed = union(stubborn, this.descendants(this.inspector.snapshot()));
    this.signal(killed, "SIGKILL");
    const left = await this.waitFor(killed);
    const last = this.inspector.snapshot();
    return union(left, this.descendants(last)).filter((member) => last.alive(member));
  }

  /** The shell's exit event can come well after its exit. */
  shellRuns(): boolean {
    return !this.shellEnded && (this.shell === undefined || this.inspector.isAlive(this.shell));
  }

  signalShell(signal: NodeJS.Signals): void {
    if (this.shellEnded) return;
    if (this.shell) this.inspector.signalProcess(this.shell, signal);
    else this.terminal.kill(signal);
  }

  killForHostExit(): void {
    const kills = [
      () => this.signal(this.descendants(this.inspector.snapshot()), "SIGKILL"),
      () => this.signalShell("SIGKILL"),
    ];
    for (const kill of kills) {
      try {
        kill();
      } catch {
        // Nobody is left to tell.
      }
    }
  }

  /** The shell's id may have gone to another process: then only what was seen before counts. */
  private descendants(snapshot: ProcessSnapshot): ProcessIdentity[] {
    const { pid } = this.terminal;
    const tree = snapshot.tree(pid);
    if (this.shell && tree.at(-1)?.started === this.shell.started) {
      this.tracked = union(this.tracked, tree, snapshot.session(pid));
    }
    this.tracked = this.tracked.filter((member) => member.pid !== pid && snapshot.alive(member));
    return this.tracked;
  }

  private signal(members: ProcessIdentity[], signal: NodeJS.Signals): void {
    for (const member of members) this.inspector.signalProcess(member, signal);
  }

  private async waitFor(members: ProcessIdentity[]): Promise<ProcessIdentity[]> {
    const deadline = performance.now() + this.graceMs;
    let left = members;
    while (left.length > 0) {
      const snapshot = this.inspector.snapshot();
      left = left.filter((member) => snapshot.alive(member));
      const timeLeft = deadline - performance.now();
      if (left.length === 0 || timeLeft <= 0) break;
      await sleep(Math.min(POLL_MS, Math.max(1, timeLeft)));
    }
    return left;
  }
}

function identify(pid: number, inspector: ProcessInspector): ProcessIdentity | undefined {
  try {
    return inspector
      .snapshot()
      .tree(pid)
      .find((member) => member.pid === pid);
  } catch {
    // The terminal is open already, and has to be usable and closable without this.
    return undefined;
  }
}

function union(...lists: ProcessIdentity[][]): ProcessIdentity[] {
  return [...new Map(lists.flat().map((member) => [`${member.pid}:${member.started}`, member])).values()];
}
