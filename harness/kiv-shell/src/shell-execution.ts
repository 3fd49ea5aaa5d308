import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { CollectedOutput } from "@quorvane-ai/kiv-subprocess";

/** A command that has been started. */
export interface ShellExecution {
  /** The end of the command. Fails when it couldn't be started. */
  readonly done: Promise<void>;
  /** The output so far, at any time. */
  readonly observed: { readonly stdout: CollectedOutput; readonly stderr: CollectedOutput };
  /** "killed": a signal ended it, or it ended after `kill`. */
  readonly status: "running" | "exited" | "killed";
  /** These are known once the command has ended. */
  readonly exitCode: number | null;
  readonly signal: NodeJS.Signals | null;
  readonly sandbox?: SandboxRecord;
  kill(): void;
  /** Waits for the end. Fails when the command never ran. */
  result(): Promise<ShellResult>;
}

export interface ShellResult {
  readonly exitCode: number | null;
  readonly signal: NodeJS.Signals | null;
  readonly timedOut: boolean;
  readonly aborted: boolean;
  /** Why the command was stopped, if somebody said so. */
  readonly stopped?: string;
  /** The time that the command had. */
  readonly timeoutMs: number;
  readonly stdout: ShellOutput;
  readonly stderr: ShellOutput;
  readonly sandbox?: SandboxRecord;
}

/** The end of a stream. */
export interface ShellOutput {
  readonly text: string;
  /** There was more before it. */
  readonly truncated: boolean;
  /** A file with the whole stream. */
  readonly spillPath?: string;
}

export interface SandboxRecord {
  readonly mode: SandboxMode;
  /** The command failed with the words of a denial. */
  readonly denied: boolean;
  /** "partial": the sandbox lets some forbidden changes through. */
  readonly enforcement?: "full" | "partial";
  /** The sandbox itself failed, and the command didn't run. */
  readonly runnerFailed?: true;
}
