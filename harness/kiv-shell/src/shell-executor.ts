import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { SubprocessSpec } from "@quorvane-ai/kiv-subprocess";
import { assertPositiveFinite, clampTimeout, deadline } from "@quorvane-ai/kiv-util-timeout";
import { type Context, Service } from "@quorvane-ai/trellon";
import { currentSettings, type ShellConfig, shellConfig } from "./config.ts";
import { COMMAND_TIMEOUT, RunningCommand } from "./running-command.ts";
import type { ShellExecution } from "./shell-execution.ts";
import type { Launch } from "./launch.ts";
import type { ShellRequest, ShellSpec } from "./shell-request.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    shell: ShellExecutor;
  }
}

const MAX_STATUS_BYTES = 4096;

/** The language that an executor's commands are written in. */
export type ShellLanguage = "bash" | "pwsh";

/** Runs commands, each in a fresh shell. */
export abstract class ShellExecutor extends Service {
  static readonly inject: readonly string[] = ["subprocess"];
  static readonly Config = shellConfig;

  abstract readonly language: ShellLanguage;
  /** Laid under the variables that a command brings. */
  protected abstract readonly fixedEnv: Readonly<Record<string, string>>;
  protected readonly config: ShellConfig;

  constructor(ctx: Context, config: ShellConfig) {
    super(ctx, "shell");
    this.config = config;
  }

  /** The mode that holds for commands without a policy. Absent when the executor doesn't confine. */
  get sandboxMode(): SandboxMode | undefined {
    return undefined;
  }

  /** The program that runs the command, and its arguments. */
  abstract argv(spec: ShellSpec): string[];

  /** Fills in what the request leaves open. Fails for values that no command can run with. */
  resolve(request: ShellRequest): ShellSpec {
    const label = `${this.language}-local`;
    const settings = currentSettings(this.config, label);
    const { command, signal, stdin, env, kivEnv, sandboxPolicy } = request;
    const timeoutMs = clampTimeout(
      request.timeoutMs,
      settings.timeoutMs,
      settings.maxTimeoutMs,
      `${label}: request.timeoutMs`,
    );
    const stdoutMaxBytes = request.stdoutMaxBytes ?? settings.maxOutputBytes;
    assertPositiveFinite(`${label}: request.stdoutMaxBytes`, stdoutMaxBytes);
    return {
      command,
      workdir: request.workdir ?? settings.cwd ?? process.cwd(),
      timeoutMs,
      onExpiry: request.onExpiry ?? "kill",
      stdoutMaxBytes,
      ...(signal && { signal }),
      ...(stdin !== undefined && { stdin }),
      ...(env && { env }),
      ...(kivEnv && { kivEnv }),
      ...(sandboxPolicy && { sandboxPolicy }),
    };
  }

  spawnSpec(spec: ShellSpec, argv: readonly string[], signal?: AbortSignal): SubprocessSpec {
    const { maxOutputBytes, maxSpillBytes, graceMs } = currentSettings(this.config, `${this.language}-local`);
    const spill = { maxBytes: maxSpillBytes };
    return {
      argv,
      cwd: spec.workdir,
      env: { ...this.fixedEnv, ...spec.env, ...spec.kivEnv },
      stdio: {
        stdin: spec.stdin === undefined ? "ignore" : { data: spec.stdin },
        stdout: { maxBytes: spec.stdoutMaxBytes, spill },
        stderr: { maxBytes: maxOutputBytes, spill },
      },
      graceMs,
      ...(signal && { signal }),
    };
  }

  /** Starts a command that `resolve` has made explicit. */
  async execute(spec: ShellSpec): Promise<ShellExecution> {
    const launch = await this.prepare(spec);
    const limit = spec.onExpiry === "kill" ? deadline(spec.signal, spec.timeoutMs, COMMAND_TIMEOUT) : undefined;
    try {
      const plain = this.spawnSpec(spec, launch.argv, limit?.signal ?? spec.signal);
      const process = this.ctx.subprocess.spawn(asLaunched(plain, launch));
      return new RunningCommand(process, spec, launch, limit);
    } catch (error) {
      limit?.[Symbol.dispose]();
      throw error;
    }
  }

  /** An executor that confines its commands does so here. */
  protected async prepare(spec: ShellSpec): Promise<Launch> {
    return { argv: this.argv(spec) };
  }
}

function asLaunched(spec: SubprocessSpec, { hasStatusPipe, killAtOnce }: Launch): SubprocessSpec {
  return {
    ...spec,
    ...(hasStatusPipe && { stdio: { ...spec.stdio, status: { maxBytes: MAX_STATUS_BYTES } } }),
    ...(killAtOnce && { killAtOnce }),
  };
}
