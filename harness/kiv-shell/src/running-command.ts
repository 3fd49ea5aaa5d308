import type { CollectedOutput, ManagedProcess } from "@quorvane-ai/kiv-subprocess";
import { type TimeLimit, timeoutOf } from "@quorvane-ai/kiv-util-timeout";
import type { Launch, SandboxJudgement } from "./launch.ts";
import type { SandboxRecord, ShellExecution, ShellOutput, ShellResult } from "./shell-execution.ts";
import type { ShellSpec } from "./shell-request.ts";

/** The code of the reason with which a command's time runs out. */
export const COMMAND_TIMEOUT = "SHELL_COMMAND_TIMEOUT";

/** Why a command was ended before its own end. */
interface Stop {
  readonly timedOut: boolean;
  readonly aborted: boolean;
  readonly reason?: string;
}

export class RunningCommand implements ShellExecution {
  readonly done: Promise<void>;
  readonly observed: ShellExecution["observed"];
  status: ShellExecution["status"] = "running";
  exitCode: number | null = null;
  signal: NodeJS.Signals | null = null;
  private readonly process: ManagedProcess;
  private readonly spec: ShellSpec;
  private readonly launch: Launch;
  private stop: Stop | undefined;
  private judgement: SandboxJudgement | undefined;

  /** `limit` ends the process by its signal, and belongs to the command from now on. */
  constructor(process: ManagedProcess, spec: ShellSpec, launch: Launch, limit: TimeLimit | undefined) {
    const { stdout, stderr } = process.collected;
    if (!stdout || !stderr) throw new Error("shell: the output of a command has to be collected");
    this.observed = { stdout, stderr };
    this.process = process;
    this.spec = spec;
    this.launch = launch;
    this.done = this.finish(limit);
    // Whoever only reads the output doesn't wait for the end.
    this.done.catch(() => undefined);
  }

  get sandbox(): SandboxRecord | undefined {
    return this.judgement?.record;
  }

  kill(): void {
    if (this.status !== "running") return;
    this.stop ??= { timedOut: false, aborted: false };
    this.process.terminate();
  }

  async result(): Promise<ShellResult> {
    await this.done;
    if (this.judgement?.failure) throw this.judgement.failure;
    const { exitCode, signal, sandbox, observed, stop } = this;
    return {
      exitCode,
      signal,
      timedOut: stop?.timedOut ?? false,
      aborted: stop?.aborted ?? false,
      ...(stop?.reason !== undefined && { stopped: stop.reason }),
      timeoutMs: this.spec.timeoutMs,
      stdout: keptTail(observed.stdout),
      stderr: keptTail(observed.stderr),
      ...(sandbox && { sandbox }),
    };
  }

  private async finish(limit: TimeLimit | undefined): Promise<void> {
    using _ = limit;
    const { exitCode, signal } = await this.process.done.catch((error: unknown) => {
      throw this.launch.startFailure?.(error) ?? error;
    });
    this.stop ??= stopBy(limit?.signal ?? this.spec.signal);
    // What a command leaves running on purpose stays. Of a stopped one, nothing may go on.
    if (this.stop) await this.process.waitForExit();
    this.exitCode = exitCode;
    this.signal = signal;
    this.status = this.stop || signal !== null ? "killed" : "exited";
    const { stdout, stderr } = this.observed;
    const runnerStatus = this.process.collected.status?.readFrom(0).text ?? "";
    this.judgement = this.launch.judge?.({
      exitCode,
      stdout: keptTail(stdout),
      stderr: keptTail(stderr),
      runnerStatus,
    });
  }
}

function stopBy(signal: AbortSignal | undefined): Stop | undefined {
  if (!signal?.aborted) return undefined;
  if (timeoutOf(signal, COMMAND_TIMEOUT)) return { timedOut: true, aborted: false };
  const reason: unknown = signal.reason;
  return { timedOut: false, aborted: true, reason: reason instanceof Error ? reason.message : String(reason) };
}

function keptTail(stream: CollectedOutput): ShellOutput {
  const { text, lossy, spillPath } = stream.readFrom(0);
  return { text, truncated: lossy, ...(spillPath !== undefined && { spillPath }) };
}
