import {
  type ManagedProcess,
  type ProcessOutcome,
  type StandardOutput,
  SUBPROCESS_CONTROL_FD,
  SUBPROCESS_STATUS_FD,
  SubprocessError,
  type SubprocessSpec,
} from "@quorvane-ai/kiv-subprocess";
import type { Duplex } from "node:stream";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { ContainmentOwner } from "./containment.ts";
import { OutputCollector } from "./output-collector.ts";
import { settlesWithin } from "./settles-within.ts";
import type { Spills } from "./spills.ts";

/** A kill can't be refused, but the system may need a moment for it, however short the grace period is. */
const SHORTEST_KILL_WAIT_MS = 5000;

/** What a way of starting processes hands over. */
export interface LaunchedProcess {
  readonly pid: number | undefined;
  /** The end of the process itself; fails when it failed to start. */
  readonly direct: Promise<ProcessOutcome>;
  readonly owner: ContainmentOwner;
  /** The harness's end of a piped descriptor. */
  end(descriptor: number): Duplex;
}

/** The handle of a process, whatever holds its descendants. */
export class OwnedProcess implements ManagedProcess {
  readonly pid: number | undefined;
  readonly done: Promise<ProcessOutcome>;
  readonly stdin?: Duplex;
  readonly stdout?: Duplex;
  readonly stderr?: Duplex;
  readonly control?: Duplex;
  readonly collected: {
    readonly stdout?: OutputCollector;
    readonly stderr?: OutputCollector;
    readonly status?: OutputCollector;
  };
  /** The end of the range, also when that comes long after it was given up. */
  readonly emptied: Promise<void>;
  private readonly input: Duplex | undefined;
  private readonly owner: ContainmentOwner;
  private readonly graceMs: number;
  private readonly killAtOnce: boolean;
  private readonly exit: Promise<void>;
  private readonly survival = Promise.withResolvers<never>();
  private stopping = false;

  constructor(spec: SubprocessSpec, launched: LaunchedProcess, spills: Spills) {
    const { stdin, stdout, stderr, control, status } = spec.stdio;
    const streamOf = (descriptor: number): Duplex => {
      const stream = launched.end(descriptor);
      // A program may end without reading its input. Whoever writes learns of it from the write itself.
      stream.on("error", () => undefined);
      return stream;
    };
    const collect = (output: StandardOutput, descriptor: number, label: string): OutputCollector | undefined =>
      typeof output === "object" ? new OutputCollector(streamOf(descriptor), label, output, spills) : undefined;

    this.pid = launched.pid;
    this.owner = launched.owner;
    this.graceMs = spec.graceMs;
    this.killAtOnce = spec.killAtOnce ?? false;
    if (stdin !== "ignore") {
      this.input = streamOf(0);
      if (stdin === "pipe") this.stdin = this.input;
      else this.input.end(stdin.data);
    }
    if (stdout === "pipe") this.stdout = streamOf(1);
    if (stderr === "pipe") this.stderr = streamOf(2);
    if (control) this.control = streamOf(SUBPROCESS_CONTROL_FD);
    const collectedStdout = collect(stdout, 1, "stdout");
    const collectedStderr = collect(stderr, 2, "stderr");
    const collectedStatus = status && collect(status, SUBPROCESS_STATUS_FD, "status");
    this.collected = {
      ...(collectedStdout && { stdout: collectedStdout }),
      ...(collectedStderr && { stderr: collectedStderr }),
      ...(collectedStatus && { status: collectedStatus }),
    };
    this.done = Promise.race([this.finishProcess(launched.direct), this.survival.promise]);
    this.emptied = this.finishRange(spec.signal);
    this.exit = Promise.race([this.emptied, this.survival.promise]);
    // Most callers ask for `done` only.
    this.exit.catch(() => undefined);
  }

  waitForExit(): Promise<void> {
    return this.exit;
  }

  terminate(): void {
    void this.stop();
  }

  terminateForHostExit(): void {
    this.owner.terminateForHostExit();
  }

  private async finishProcess(direct: Promise<ProcessOutcome>): Promise<ProcessOutcome> {
    const outcome = await direct;
    await this.readWhatIsThere();
    return outcome;
  }

  private async finishRange(signal: AbortSignal | undefined): Promise<void> {
    const abort = (): void => void this.stop(signal?.reason);
    signal?.addEventListener("abort", abort, { once: true });
    try {
      await Promise.all([this.owner.waitForExit(), Promise.allSettled([this.done])]);
    } finally {
      signal?.removeEventListener("abort", abort);
    }
    await this.readWhatIsThere();
    // A process that has left the range may hold the other end for ever.
    for (const output of Object.values(this.collected)) output.close();
    this.input?.destroy();
  }

  /** A turn of the event loop empties the pipes. The first one may have begun before the last write. */
  private async readWhatIsThere(): Promise<void> {
    await nextTurn();
    await nextTurn();
  }

  private async stop(reason?: unknown): Promise<void> {
    if (this.stopping) return;
    this.stopping = true;
    this.owner.signal("SIGTERM", reason);
    if (!this.killAtOnce && (await settlesWithin(this.exit, this.graceMs))) return;
    this.owner.signal("SIGKILL", reason);
    if (await settlesWithin(this.exit, Math.max(this.graceMs, SHORTEST_KILL_WAIT_MS))) return;
    this.survival.reject(
      new SubprocessError(
        `process ${this.pid} or a descendant still runs after it was killed; end it by hand`,
        "SUBPROCESS_SURVIVED",
      ),
    );
  }
}
