import { mkdir, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { findNpm, startTool, type Variables } from "@plenvaro/core/command-line";
import { messageOf } from "@quorvane-ai/kiv-error";
import { cliEntryIn, installDirOf } from "../private-install.ts";
import { eachLine } from "../running/lines.ts";
import { endOf } from "../running/tool-end.ts";
import type { CliTool } from "../tools.ts";
import { npmFetchFailure, npmInstallFailure } from "./failures.ts";
import type { JobOutcome, JobProgress } from "./job.ts";

export interface NpmContext {
  /** Where private copies of tools lie, and npm's if one is needed. */
  toolsDir: string;
  execPath: string;
  env: Variables;
}

export interface PackageInstall {
  /** With its version: "name@version". */
  spec: string;
  /** The package gets it for itself. */
  directory: string;
  /** Further flags for npm. */
  options?: readonly string[];
  /** Says what is wrong with what was installed, before it takes the place of the earlier copy. */
  problemIn: (directory: string) => string | undefined;
}

const TIMEOUT_MS = 15 * 60_000;

export function packageOf({ npm, npm_tag = "latest" }: Pick<CliTool, "npm" | "npm_tag">): string {
  return `${npm}@${npm_tag}`;
}

/** Puts a private copy of the tool in place of an earlier one. */
export function installTool(tool: CliTool, context: NpmContext & JobProgress): Promise<JobOutcome> {
  const install: PackageInstall = {
    spec: packageOf(tool),
    directory: installDirOf(context.toolsDir, tool),
    problemIn: (directory) => (cliEntryIn(directory, tool) ? undefined : `装下来的包里没有 ${tool.bin} 命令`),
  };
  return installPackage(install, context);
}

/**
 * Installs a package with all that it needs. An earlier copy stays until the new one is whole. npm checks what it
 * downloads against the registry's integrity values, and runs nothing of it.
 */
export async function installPackage(install: PackageInstall, context: NpmContext & JobProgress): Promise<JobOutcome> {
  const { directory, problemIn } = install;
  const { signal, onLine } = context;
  let npm: string;
  try {
    npm = await npmFor(context);
  } catch (error) {
    if (signal.aborted) return { phase: "cancelled" };
    onLine(messageOf(error));
    return { phase: "failed", ...npmFetchFailure(error) };
  }
  const staging = `${directory}.part`;
  try {
    // Left by a server that was killed.
    await rm(staging, { recursive: true, force: true });
    await mkdir(staging, { recursive: true, mode: 0o700 });
    const failure = await runNpm(npm, install, staging, context);
    if (failure) return failure;
    const problem = problemIn(staging);
    if (problem !== undefined) {
      onLine(problem);
      return { phase: "failed", code: "failed" };
    }
    await mkdir(dirname(directory), { recursive: true });
    await rm(directory, { recursive: true, force: true, maxRetries: 3 });
    await rename(staging, directory);
    return { phase: "done" };
  } finally {
    await rm(staging, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
  }
}

function npmFor({ toolsDir, execPath, env, signal }: NpmContext & JobProgress): Promise<string> {
  const fetchImpl: typeof fetch = (input, init) =>
    fetch(input, { ...init, signal: AbortSignal.any([signal, ...(init?.signal ? [init.signal] : [])]) });
  return findNpm({ directory: toolsDir, execPath, env, fetchImpl });
}

/** Gives nothing when npm has done it. */
async function runNpm(
  npm: string,
  { spec, options = [] }: PackageInstall,
  staging: string,
  { execPath, env, signal, onPhase, onLine }: NpmContext & JobProgress,
): Promise<JobOutcome | undefined> {
  onPhase("installing");
  // A line for each download, and short pauses before it tries again: a person is watching.
  const patience = ["--loglevel=http", "--fetch-retry-mintimeout=1000", "--fetch-retry-factor=2"];
  const args = ["install", "--prefix", staging, "--ignore-scripts", "--no-global", ...patience, ...options, spec];
  const child = startTool(execPath, [npm, ...args], { cwd: staging, env, stdio: ["ignore", "pipe", "pipe"] });
  const lines: string[] = [];
  eachLine(child, (line) => {
    lines.push(line);
    onLine(line);
  });
  const end = await endOf(child, { timeoutMs: TIMEOUT_MS, signal });
  if (end.how === "cancelled") return { phase: "cancelled" };
  if (end.how === "timeout") return { phase: "failed", code: "network" };
  const isDone = end.how === "exited" && end.code === 0;
  return isDone ? undefined : { phase: "failed", code: npmInstallFailure(lines) };
}
