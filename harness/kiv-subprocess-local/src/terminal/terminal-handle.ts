import {
  type ForegroundProcess,
  type ProcessOutcome,
  SubprocessError,
  type TerminalActivity,
  type TerminalHandle,
  type TerminalSignal,
} from "@quorvane-ai/kiv-subprocess";
import { Readable } from "node:stream";
import type { ProcessInspector } from "../inspect/inspector.ts";
import { settlesWithin } from "../settles-within.ts";
import type { PseudoTerminal } from "./pseudo-terminal.ts";
import { TerminalRange } from "./terminal-range.ts";

/** Windows has no signals. Its terminals take Ctrl+C instead. */
const CTRL_C = "\u0003";

export class LocalTerminalHandle implements TerminalHandle {
  readonly pid: number;
  readonly output: Readable;
  readonly done: Promise<ProcessOutcome>;
  private readonly terminal: PseudoTerminal;
  private readonly inspector: ProcessInspector;
  private readonly graceMs: number;
  private readonly range: TerminalRange;
  private readonly onClosed: () => void;
  private readonly platform: NodeJS.Platform;
  private readonly unreportedEnd = Promise.withResolvers<ProcessOutcome>();
  private exited = false;
  private closing: Promise<void> | undefined;

  constructor(
    terminal: PseudoTerminal,
    inspector: ProcessInspector,
    graceMs: number,
    onClosed: () => void,
    platform = process.platform,
  ) {
    this.onClosed = onClosed;
    this.platform = platform;
    this.terminal = terminal;
    this.inspector = inspector;
    this.graceMs = graceMs;
    this.pid = terminal.pid;
    this.range = new TerminalRange(terminal, inspector, graceMs);
    this.done = Promise.race([terminal.done, this.unreportedEnd.promise]).finally(() => {
      this.exited = true;
    });
    this.output = this.readOutput();
  }

  write(data: string | Uint8Array): void {
    this.terminal.write(data);
  }

  resize(cols: number, rows: number): void {
    this.terminal.resize(cols, rows);
  }

  async inspectForeground(): Promise<ForegroundProcess | undefined> {
    const processGroupId = this.inspector.foregroundPgid(this.pid);
    if (processGroupId === undefined) return undefined;
    return { processGroupId, waitsForInput: this.inspector.isStdinWaiting(processGroupId, this.pid) };
  }

  async inspectActivity(): Promise<TerminalActivity> {
    if (this.exited) return "idle";
    const group = this.platform === "win32" ? undefined : this.inspector.foregroundPgid(this.pid);
    if (group === undefined) return "unknown";
    if (group !== this.pid) return "busy";
    // A shell also works by itself, as in a loop. Only Linux tells that from waiting for the next command.
    return this.platform !== "linux" || this.inspector.isStdinWaiting(group, this.pid) ? "idle" : "busy";
  }

  async signalForeground(signal: TerminalSignal): Promise<number> {
    const group = this.inspector.foregroundPgid(this.pid);
    if (group === undefined) throw new Error(`cannot resolve foreground process group for terminal ${this.pid}`);
    if (signal === "SIGKILL" && group === this.pid) {
      throw new Error("refusing to SIGKILL the terminal shell; terminate the terminal session instead");
    }
    if (this.platform !== "win32" || signal === "SIGTERM") this.inspector.signalGroup(group, signal);
    else if (signal === "SIGINT") this.write(CTRL_C);
    else {
      throw new Error(`signal ${signal} is unsupported on Windows; only SIGINT, SIGTERM, and SIGKILL are available`);
    }
    return group;
  }

  terminate(): Promise<void> {
    this.closing ??= this.closeOnce().catch((error: unknown) => {
      // The next call tries again.
      this.closing = undefined;
      throw error;
    });
    return this.closing;
  }

  /** Kills the shell and all that runs in it while the harness is exiting: at once, and without ever failing. */
  forceStopShell(): void {
    this.range.killForHostExit();
  }

  private async closeOnce(): Promise<void> {
    await this.stopDescendants();
    await this.stopShell();
    // A shell may start something while it ends.
    await this.stopDescendants();
    // The shell is known to be gone by now, even if its exit event never came.
    this.unreportedEnd.resolve({ exitCode: null, signal: null });
    this.onClosed();
  }

  private async stopDescendants(): Promise<void> {
    // Nobody in the terminal may be stuck writing.
    this.terminal.resume();
    const survivors = await this.range.stopDescendants();
    if (survivors.length === 0) return;
    throw survived(`surviving pids: ${survivors.map(({ pid }) => pid).join(", ")}`);
  }

  private async stopShell(): Promise<void> {
    // An interactive shell ignores SIGTERM. It ends, and saves its history, when its terminal hangs up.
    const request = this.platform === "win32" ? (["SIGTERM"] as const) : (["SIGTERM", "SIGHUP"] as const);
    for (const signals of [request, ["SIGKILL"] as const]) {
      for (const signal of signals) this.range.signalShell(signal);
      await settlesWithin(this.done, this.graceMs);
      if (!this.range.shellRuns()) return;
    }
    throw survived(`surviving pid: ${this.pid}`);
  }

  private readOutput(): Readable {
    const { terminal } = this;
    const output = new Readable({ read: () => terminal.resume() });
    const stopReading = terminal.onData((bytes) => {
      // A terminal that is being closed flows on, so that nobody in it is stuck writing; what has no room is dropped.
      if (this.closing && output.readableLength >= output.readableHighWaterMark) return;
      if (!output.push(bytes) && !this.closing) terminal.pause();
    });
    void this.done.then(() => {
      stopReading();
      output.push(null);
    });
    return output;
  }
}

function survived(which: string): SubprocessError {
  return new SubprocessError(`terminal cleanup failed; ${which}`, "SUBPROCESS_SURVIVED");
}
