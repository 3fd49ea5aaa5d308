import { existsSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { shortHash } from "@plenvaro/contracts/runs";
import { CommandHost } from "@plenvaro/kiv-adapter/commands";
import { makePrivateDirectory } from "../assembly/files.ts";
import { redactorOf } from "../assembly/known-secrets.ts";
import type { Server } from "../assembly/server.ts";
import { homeOf, realPathOf } from "../local-files/index.ts";
import { buildCleanSubprocessEnv, buildWrapperLines } from "./environment.ts";
import { TERMINAL_DIRECTORY, TOOLS_DIRECTORY } from "./feature.ts";
import { cleanOutput, type CleanOutput } from "./output.ts";
import { findExternalWritePaths } from "./write-check.ts";

const ON_WINDOWS = process.platform === "win32";
const SHELL = ON_WINDOWS ? ["powershell.exe", "-NoProfile", "-NonInteractive", "-Command"] : ["/bin/sh", "-c"];

export interface ShellRun {
  command: string;
  /** The outside paths that a person has approved for this command. */
  approved: readonly string[];
  timeoutMs: number;
  signal: AbortSignal;
}

export interface ShellResult extends CleanOutput {
  /** Null when it was ended by a signal. */
  exit_code: number | null;
  timed_out: boolean;
  sandboxed: boolean;
}

export interface TerminalRunner {
  externalWritesOf(command: string): string[];
  runShell(run: ShellRun): Promise<ShellResult>;
  close(): Promise<void>;
}

/** Runs the commands of one brand, each in that brand's own directory. */
export function createTerminalRunner(server: Server, workspace_id: string): TerminalRunner {
  const base = join(realPathOf(server.pathOf(TERMINAL_DIRECTORY)), sanitizeSegment(workspace_id));
  const [workspaceRoot, tmpRoot] = [join(base, "workspace"), join(base, "tmp")];
  const toolsDir = realPathOf(server.pathOf(TOOLS_DIRECTORY));
  const binDir = join(toolsDir, "bin");
  // The runtime may lie below /tmp, in whose place the sandbox has an empty directory.
  const readable = [toolsDir, process.execPath];
  const host = new CommandHost();
  let hasWrappers = false;

  return {
    externalWritesOf: (command) =>
      findExternalWritePaths({ command, cwd: workspaceRoot, homeDir: homeOf(server.env), workspaceRoot, tmpRoot }),
    async runShell({ command, approved, timeoutMs, signal }) {
      const own = [workspaceRoot, tmpRoot].map(makePrivateDirectory);
      if (!hasWrappers) writeWrappers(binDir);
      hasWrappers = true;
      const deadline = AbortSignal.timeout(timeoutMs);
      const { output, exitCode, isConfined } = await host.run({
        argv: [...SHELL, command],
        cwd: workspaceRoot,
        env: { ...buildCleanSubprocessEnv(binDir, server.env), TMPDIR: tmpRoot, TEMP: tmpRoot, TMP: tmpRoot },
        writable: [...own, ...approved.map(existingParentOf)],
        hidden: { directory: realPathOf(server.directory), butWritable: own, butReadable: readable },
        signal: AbortSignal.any([signal, deadline]),
      });
      const ending = { exit_code: exitCode, timed_out: deadline.aborted, sandboxed: isConfined };
      return { ...ending, ...cleanOutput(output, redactorOf(server)) };
    },
    close: () => host.close(),
  };
}

/** `node` is the server's own runtime, which may lie elsewhere after an update. Most people have no other. */
function writeWrappers(binDir: string): void {
  const path = join(makePrivateDirectory(binDir), ON_WINDOWS ? "node.cmd" : "node");
  rmSync(path, { force: true });
  writeFileSync(path, buildWrapperLines(ON_WINDOWS, [["NODE_USE_ENV_PROXY", "1"]], process.execPath), { mode: 0o700 });
}

/** Making, renaming and removing a file all write to its directory. */
function existingParentOf(path: string): string {
  const parent = dirname(path);
  return existsSync(parent) || parent === path ? parent : existingParentOf(parent);
}

/** Ids that differ only in what is replaced still get directories of their own. */
function sanitizeSegment(id: string): string {
  const safe = id.replace(/[^\w-]/g, "_");
  return safe === id ? id : `${safe}-${shortHash(id)}`;
}
