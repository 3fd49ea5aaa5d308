import type { SandboxRecord, ShellResult } from "./shell-execution.ts";

/** How a command is started, and what its end means. */
export interface Launch {
  readonly argv: readonly string[];
  /** The program gets a status pipe. What it writes there comes with the end. */
  readonly hasStatusPipe?: boolean;
  /** A command that is stopped gets no grace period. */
  readonly killAtOnce?: boolean;
  /** What the sandbox did to a command that ended like this. */
  readonly judge?: (end: CommandEnd) => SandboxJudgement;
  /** Says what it means that the program couldn't be started. */
  readonly startFailure?: (error: unknown) => unknown;
}

export interface CommandEnd extends Pick<ShellResult, "exitCode" | "stdout" | "stderr"> {
  /** What came through the status pipe. */
  readonly runnerStatus: string;
}

export interface SandboxJudgement {
  readonly record: SandboxRecord;
  /** There when the command never ran. */
  readonly failure?: Error;
}
