/*
 * Starts ordinary programs and terminal programs, and ends those still registered when the service
 * is torn down or the host exits. Both ways of starting refuse during teardown, check the spec,
 * build the environment, give the one-time containment warning, and register what they started in
 * a set. Teardown first raises a flag that blocks new starts, then works through those sets and
 * waits. The host-exit hook goes through the same process and terminal sets, but without waiting.
 */
import {
  childEnv,
  type ChildVariables,
  SubprocessRuntime,
  type SubprocessSpec,
  type TerminalEnvironment,
  type TerminalSpec,
} from "@quorvane-ai/kiv-subprocess";
import type { Context } from "@quorvane-ai/trellon";
import { once } from "node:events";
import type { Duplex } from "node:stream";
import { type ContainmentKind, fallbackReason } from "./containment.ts";
import { spawnSubprocess } from "./direct-spawn.ts";
import { resolveExecutable } from "./executable.ts";
import { onHostExit } from "./host-exit.ts";
import { createProcessInspector } from "./inspect/create.ts";
import { hideDescriptors, hideProcessMemory } from "./libc.ts";
import type { OwnedProcess } from "./managed-process.ts";
import { targetEnvironment, validateSubprocessSpec } from "./spec.ts";
import { openSpills, type Spills } from "./spills.ts";
import { openPseudoTerminal } from "./terminal/pseudo-terminal.ts";
import { terminalEnvironment } from "./terminal/terminal-environment.ts";
import { LocalTerminalHandle } from "./terminal/terminal-handle.ts";

/** Starts programs on this machine. None of them outlives the service. */
export class LocalSubprocessRuntime extends SubprocessRuntime {
  private readonly live = new Set<OwnedProcess>();
  private readonly terminals = new Set<LocalTerminalHandle>();
  /**
   * Kept apart from the processes because a control stream can still be open after its process has
   * left `live`.
   */
  private readonly controls = new Set<Duplex>();
  private readonly spills: Spills;
  private fallbackWarned = false;
  private ending = false;

  constructor(ctx: Context) {
    super(ctx);
    this.spills = openSpills(ctx.logger, "subprocess-local");
    this.closeToPrograms();
    ctx.effect(() => {
      const forget = onHostExit(() => this.terminateForHostExit());
      return async () => {
        // Raised before the first await: disposal copies the sets once, so a later start would be
        // missed.
        this.ending = true;
        await this.disposeManagedProcesses();
        // Only now: after a failure, the harness's own end still kills what is left.
        forget();
      };
    }, "local subprocess teardown");
  }

  spawn(spec: SubprocessSpec): OwnedProcess {
    this.refuseWhenEnding();
    validateSubprocessSpec(spec);
    const env = targetEnvironment(spec, spec.stdio.control);
    this.warnFallback("ordinary");
    const started = spawnSubprocess(spec, env, this.spills);
    // `track` runs synchronously up to its first await, so the process is registered before the
    // caller gets it. That's why no second look at `ending` is needed here, unlike in
    // `spawnTerminal`.
    void this.track(started);
    return started;
  }

  async spawnTerminal(spec: TerminalSpec): Promise<LocalTerminalHandle> {
    this.refuseWhenEnding();
    validateSubprocessSpec(spec);
    // A TERM in the spec's own `env` wins because it is spread last: terminalType "xterm" with env
    // TERM "dumb" gives "dumb".
    const env = targetEnvironment({ ...spec, env: { TERM: spec.terminalType, ...spec.env } });
    this.warnFallback("terminal");
    // First: a terminal that can't be inspected couldn't be closed either.
    const inspector = createProcessInspector();
    const terminal = await openPseudoTerminal(spec, env);
    // The handle leaves the set only after a successful close. A shell that exits by itself stays
    // listed, as its descendants may still run.
    const handle = new LocalTerminalHandle(terminal, inspector, spec.graceMs, () => this.terminals.delete(handle));
    this.terminals.add(handle);
    if (this.ending) {
      // The service's end began while the terminal was opened, and knows nothing of it.
      await handle.terminate();
      // Certain to throw here, so the caller gets an error instead of a closed handle.
      this.refuseWhenEnding();
    }
    return handle;
  }

  resolveExecutable(command: string, env?: Readonly<ChildVariables>, signal?: AbortSignal): Promise<string> {
    return resolveExecutable(command, childEnv(env), signal);
  }

  async terminalEnvironment(signal?: AbortSignal): Promise<TerminalEnvironment> {
    signal?.throwIfAborted();
    return terminalEnvironment(process.platform, process.env);
  }

  /** Ends all that was started and waits for it. */
  async disposeManagedProcesses(): Promise<void> {
    // `allSettled` lets one failed end neither hide the others nor cut short the wait for them.
    const ends = await Promise.allSettled([
      ...[...this.live].map((process) => this.end(process)),
      ...[...this.terminals].map((terminal) => terminal.terminate()),
    ]);
    await Promise.all([...this.controls].map(closeControl));
    const failures = ends.flatMap((end) => (end.status === "rejected" ? [end.reason as unknown] : []));
    if (failures.length === 0) return;
    this.terminateForHostExit();
    // A single failure is thrown as it is, so its class and code stay readable; two or more are
    // wrapped together.
    throw failures.length === 1 ? failures[0] : new AggregateError(failures, "local subprocess teardown failed");
  }

  terminateForHostExit(): void {
    for (const process of this.live) process.terminateForHostExit();
    for (const terminal of this.terminals) terminal.forceStopShell();
  }

  private async track(process: OwnedProcess): Promise<void> {
    this.live.add(process);
    const { control } = process;
    if (control) {
      this.controls.add(control);
      control.once("close", () => this.controls.delete(control));
    }
    // What survives its kill stays on the list for as long as it runs, so that the service's end reports it.
    await process.emptied;
    this.live.delete(process);
  }

  /**
   * Being async turns a throw from `terminate` into a rejection, which the disposal collects.
   */
  private async end(process: OwnedProcess): Promise<void> {
    process.terminate();
    await process.waitForExit();
  }

  private refuseWhenEnding(): void {
    if (this.ending) throw new Error("subprocess-local: the service is ending and starts nothing more");
  }

  /**
   * Warns once per runtime: if a program starts first, a later terminal logs nothing, even when
   * its reason would differ.
   */
  private warnFallback(kind: ContainmentKind): void {
    if (this.fallbackWarned) return;
    this.fallbackWarned = true;
    this.ctx.logger.warn(
      `subprocess-local is using weaker process-tree containment because ${fallbackReason(process.platform, kind)}; ` +
        "descendants that escape the process group or direct-parent tree are not guaranteed to terminate or delay " +
        "waitForExit()",
    );
  }

  private closeToPrograms(): void {
    if (process.platform !== "linux") return;
    // Each step has its own catch, so a failure of the first is logged and the second still runs.
    const attempt = (close: () => void, what: string): void => {
      try {
        close();
      } catch (error) {
        this.ctx.logger.warn(`subprocess-local: programs can reach ${what} that the harness started with`, error);
      }
    };
    attempt(hideProcessMemory, "the environment");
    attempt(hideDescriptors, "the open files");
  }
}

async function closeControl(control: Duplex): Promise<void> {
  // A closed stream emits no second "close", so waiting for one would hang.
  if (control.closed) return;
  const closed = once(control, "close");
  control.destroy();
  await closed;
}
