import { existsSync } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { findNpm, startTool, type Variables } from "@plenvaro/core/command-line";
import { messageOf } from "@quorvane-ai/kiv-error";
import { cliEntryIn, installDirOf } from "../private-install.ts";
import { followTool } from "../running/follow-tool.ts";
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
/** No script runs. All comes from the registry: what lies elsewhere has no integrity value, or is a link out of here. */
const SAFE = [
  "--ignore-scripts",
  "--allow-git=none",
  "--allow-remote=none",
  "--allow-file=none",
  "--allow-directory=none",
];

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
  const { toolsDir, execPath, env, signal, onLine } = context;
  let npm: string;
  try {
    npm = await findNpm({ directory: toolsDir, execPath, env, signal });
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
    await replaceBy(staging, directory);
    return { phase: "done" };
  } finally {
    await rm(staging, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
  }
}

/** Removing thousands of files takes a while, in which a server that is killed would leave neither copy. */
async function replaceBy(staging: string, directory: string): Promise<void> {
  const earlier = `${directory}.old`;
  await rm(earlier, { recursive: true, force: true, maxRetries: 3 });
  if (existsSync(directory)) await rename(directory, earlier);
  await rename(staging, directory);
  await rm(earlier, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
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
  const args = ["install", "--prefix", staging, "--no-global", ...SAFE, ...patience, ...options, spec];
  const child = startTool(execPath, [npm, ...args], { cwd: staging, env, stdio: ["ignore", "pipe", "pipe"] });
  const { end, lines } = await followTool(child, { timeoutMs: TIMEOUT_MS, signal, onLine });
  if (end.how === "cancelled") return { phase: "cancelled" };
  if (end.how === "timeout") return { phase: "failed", code: "network" };
  const isDone = end.how === "exited" && end.code === 0;
  return isDone ? undefined : { phase: "failed", code: npmInstallFailure(lines) };
}
