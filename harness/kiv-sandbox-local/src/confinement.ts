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
}

export interface Confinement {
  readonly argv: readonly string[];
  readonly enforcement: Enforcement;
  /** A command that was denied something says one of these in its error messages. */
  readonly denialSignatures: readonly string[];
  /** How the sandbox's own failure, after which the command didn't run, is told from the command's. */
  readonly runnerFailureRules: readonly RunnerFailureRule[];
}
