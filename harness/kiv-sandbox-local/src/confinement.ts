import type { RunnerFailureRule, SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";
import type { Enforcement } from "./rung.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    sandbox: SandboxProvider;
  }
}

/** Turns commands into confined ones. Whoever asks starts them. */
export interface SandboxProvider {
  /**
   * The command line that runs `argv` with no more than the policy allows. Fails when that can't be had; then the command
   * mustn't run. Not for "danger-full-access", which confines nothing.
   */
  confine(
    argv: readonly string[],
    policy: SandboxPolicy,
    signal?: AbortSignal,
    options?: ConfineOptions,
  ): Promise<Confinement>;
}

export interface ConfineOptions {
  /** Where the command is going to run. With it, a directory that the sandbox hides is a failure and not another one. */
  readonly cwd?: string;
  /** The caller gives the runner a status pipe, if the confinement comes with `hasStarted`. */
  readonly hasStatusPipe?: boolean;
}

export interface Confinement {
  readonly argv: readonly string[];
  readonly enforcement: Enforcement;
  /** A command that was denied something says one of these in its error messages. */
  readonly denialSignatures: readonly string[];
  /** How the runner's own failure looks on standard error. A command can print the same. */
  readonly runnerFailureRules: readonly RunnerFailureRule[];
  /**
   * Whether the command was started, by what the runner wrote to the status pipe, which the command can't write to.
   * Absent when the runner uses no such pipe: then the rules alone decide.
   */
  readonly hasStarted?: (status: string) => boolean;
  /** Stop the command with SIGKILL at once: SIGTERM may never reach it. */
  readonly killAtOnce: boolean;
}
