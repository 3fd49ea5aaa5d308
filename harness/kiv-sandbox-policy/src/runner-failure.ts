import { accessSync, constants, statSync } from "node:fs";

/** How a sandbox runner fails. Letter case doesn't count. */
export interface RunnerFailureRule {
  /** A line of standard error that contains one of them marks a failure. */
  readonly fatalSignatures: readonly string[];
  /** Whole lines that never do. */
  readonly informationalLines?: readonly string[];
  /** The exit codes to which the rule applies. Absent: to all. */
  readonly allowedExitCodes?: readonly number[];
}

/** The line of standard error that marks a failure of the runner itself, if there is one. */
export function classifyRunnerFailure(
  exitCode: number | null | undefined,
  stderr: string,
  rules: readonly RunnerFailureRule[],
): string | undefined {
  if (exitCode == null || exitCode === 0) return undefined;
  const lines = stderr.split(/\r?\n/);
  for (const { fatalSignatures, informationalLines = [], allowedExitCodes } of rules) {
    if (allowedExitCodes && !allowedExitCodes.includes(exitCode)) continue;
    const fatal = fatalSignatures.filter((signature) => signature.trim() !== "").map(lowerCase);
    const informational = new Set(informationalLines.map(lowerCase));
    const failure = lines.find((line) => {
      const text = lowerCase(line);
      return !informational.has(text) && fatal.some((signature) => text.includes(signature));
    });
    if (failure !== undefined) return failure;
  }
  return undefined;
}

/** With these the system says that the executable itself can't be started. */
const EXECUTABLE_FAILURES = new Set(["ENOENT", "EACCES", "EPERM", "ENOEXEC", "ENOTDIR", "ELOOP", "EISDIR"]);

/** Whether a process didn't start because the runner program couldn't be: not for its working directory, say. */
export function isRunnerSpawnFailure(error: unknown, runnerProgram: string | undefined, workdir: string): boolean {
  if (runnerProgram === undefined || !canBeEntered(workdir)) return false;
  if (typeof error !== "object" || error === null) return false;
  const { code, syscall, path } = error as { code?: unknown; syscall?: unknown; path?: unknown };
  if (typeof code !== "string" || !EXECUTABLE_FAILURES.has(code)) return false;
  const names = syscall === `spawn ${runnerProgram}`;
  return path === undefined ? names : path === runnerProgram && (names || syscall === "spawn");
}

function canBeEntered(directory: string): boolean {
  try {
    accessSync(directory, constants.X_OK);
    return statSync(directory).isDirectory();
  } catch {
    return false;
  }
}

function lowerCase(text: string): string {
  return text.toLowerCase();
}
