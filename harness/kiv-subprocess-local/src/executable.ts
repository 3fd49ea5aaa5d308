/*
 * Turns a command into the path of a program, going by the environment that the child will get.
 * The candidates are listed first without touching the disk, then checked one at a time until one
 * is an executable file. An absolute command is its own single candidate, while a relative path
 * with a separator is refused.
 */
import { type ChildVariables, SubprocessExecutableNotFoundError } from "@quorvane-ai/kiv-subprocess";
import { constants } from "node:fs";
import { access, stat } from "node:fs/promises";
import { posix, win32 } from "node:path";

const DEFAULT_PATHEXT = ".COM;.EXE;.BAT;.CMD";

/** Finds the program that a command names, as the environment of a child has it. */
export async function resolveExecutable(
  command: string,
  env: Readonly<ChildVariables>,
  signal?: AbortSignal,
): Promise<string> {
  if (command === "") throw new Error("subprocess-local: executable must be non-empty");
  signal?.throwIfAborted();
  const candidates = executableCandidates(command, env, process.platform, process.cwd());
  for (const candidate of candidates) {
    signal?.throwIfAborted();
    const executable = await isExecutableFile(candidate);
    // An abort during the check wins over its result, so a cancelled search never returns a path.
    signal?.throwIfAborted();
    if (executable) return candidate;
  }
  signal?.throwIfAborted();
  const fault = isAbsolute(command, process.platform) ? "is not an executable file" : "was not found on PATH";
  throw new SubprocessExecutableNotFoundError(`subprocess-local: command ${JSON.stringify(command)} ${fault}`);
}

/** Where the program may be, in the order in which the platform's own search looks. */
export function executableCandidates(
  command: string,
  env: Readonly<ChildVariables>,
  platform: NodeJS.Platform,
  cwd: string,
): string[] {
  if (isAbsolute(command, platform)) return [command];
  const windows = platform === "win32";
  if (command.includes("/") || (windows && command.includes("\\"))) {
    const quoted = JSON.stringify(command);
    throw new Error(`subprocess-local: command ${quoted} is a relative path; use an absolute path or a bare PATH name`);
  }
  const { delimiter, resolve } = windows ? win32 : posix;
  // An empty entry, as in "/bin::/usr/bin", stands for `cwd`, because `resolve` skips empty parts.
  const directories = (variable(env, "PATH", platform) ?? "").split(delimiter);
  // On Windows without PATHEXT, "node" is tried as node.COM, node.EXE, node.BAT and node.CMD in
  // one directory before the next one is looked at.
  const extensions = windows && !hasExtension(command) ? (variable(env, "PATHEXT", platform) ?? DEFAULT_PATHEXT) : "";
  return directories.flatMap((directory) =>
    extensions.split(";").map((extension) => resolve(cwd, directory, command + extension)),
  );
}

function isAbsolute(command: string, platform: NodeJS.Platform): boolean {
  return (platform === "win32" ? win32 : posix).isAbsolute(command);
}

function hasExtension(name: string): boolean {
  // A dot at index 0 begins the name, so ".tool" has no extension, while "a.b" has one.
  return name.lastIndexOf(".") > 0;
}

function variable(env: Readonly<ChildVariables>, name: string, platform: NodeJS.Platform): string | undefined {
  if (platform !== "win32") return env[name];
  // Windows ignores case in variable names, so "Path" is found too; `name` itself must be in upper
  // case.
  return Object.entries(env).find(([known]) => known.toUpperCase() === name)?.[1];
}

async function isExecutableFile(path: string): Promise<boolean> {
  try {
    // Directories usually carry the execute permission as well, so the access check alone would
    // accept them.
    if (!(await stat(path)).isFile()) return false;
    await access(path, constants.X_OK);
    return true;
  } catch {
    // The search goes on with the next directory, as a shell's does.
    return false;
  }
}
