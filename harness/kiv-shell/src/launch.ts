import type { SandboxRecord, ShellResult } from "./shell-execution.ts";

/** How a command is started, and what its end means. */
export interface Launch {
  readonly argv: readonly string[];
  /** What the sandbox did to a command that ended like this. */
  readonly judge?: (end: CommandEnd) => SandboxJudgement;
  /** Says what it means that the program couldn't be started. */
  readonly startFailure?: (error: unknown) => unknown;
}

export type CommandEnd = Pick<ShellResult, "exitCode" | "stdout" | "stderr">;

export interface SandboxJudgement {
  readonly record: SandboxRecord;
  /** There when the command never ran. */
  readonly failure?: Error;
}
