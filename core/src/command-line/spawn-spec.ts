import { existsSync } from "node:fs";
import { win32 } from "node:path";

export type Variables = Readonly<Record<string, string | undefined>>;

/** What the operating system can start. */
export interface SpawnSpec {
  command: string;
  args: string[];
  /** The arguments are written as the command interpreter wants them, and must reach it unchanged. */
  windowsVerbatimArguments?: true;
}

export interface SpawnSpecOptions {
  platform?: NodeJS.Platform;
  env?: Variables;
  exists?: (path: string) => boolean;
}

export class CliArgumentError extends Error {
  override readonly name = "CliArgumentError";
  readonly argument: string;

  constructor(argument: string) {
    super(`参数里有 Windows 命令行转不准的字符（" 或 %）：${argument}`);
    this.argument = argument;
  }
}

const DEFAULT_PATHEXT = ".COM;.EXE;.BAT;.CMD";

/** Windows can't start a batch script itself: that goes through the command interpreter. */
export function cliSpawnSpec(
  bin: string,
  args: readonly string[],
  { platform = process.platform, env = process.env, exists = existsSync }: SpawnSpecOptions = {},
): SpawnSpec {
  if (platform !== "win32") return { command: bin, args: [...args] };
  const found = findWindowsCommand(bin, env, exists);
  // Not found: starting the bare name fails in the way that callers know.
  if (!found || !/\.(?:cmd|bat)$/i.test(found)) return { command: found ?? bin, args: [...args] };
  const line = [found, ...args].map(quoted).join(" ");
  return {
    command: windowsVariable(env, "ComSpec") || systemProgram(env, "cmd.exe"),
    // No start-up commands; strip just the outer quotes; run the line and exit.
    args: ["/d", "/s", "/c", `"${line}"`],
    windowsVerbatimArguments: true,
  };
}

/** The file that Windows would run for a command. */
export function findWindowsCommand(bin: string, env: Variables, exists: (path: string) => boolean): string | undefined {
  const extensions = itemsOf(windowsVariable(env, "PATHEXT") ?? DEFAULT_PATHEXT);
  const hasExtension = /\.[^\\/.]+$/.test(bin);
  const firstOf = (base: string): string | undefined =>
    (hasExtension ? [base] : extensions.map((extension) => base + extension.toLowerCase())).find(exists);
  if (/[\\/]/.test(bin)) return firstOf(bin);
  for (const entry of itemsOf(windowsVariable(env, "PATH") ?? "")) {
    const directory = entry.replace(/^"|"$/g, "");
    const found = directory && firstOf(win32.join(directory, bin));
    if (found) return found;
  }
  return undefined;
}

/** Below the system root. */
export function systemProgram(env: Variables, program: string): string {
  const root = windowsVariable(env, "SystemRoot") || String.raw`C:\Windows`;
  return win32.join(root, "System32", program);
}

/** Windows knows one variable under every spelling; a copy of the environment doesn't. */
function windowsVariable(env: Variables, name: string): string | undefined {
  const spelling = Object.keys(env).find((known) => known.toUpperCase() === name.toUpperCase());
  return spelling === undefined ? undefined : env[spelling];
}

function itemsOf(list: string): string[] {
  return list
    .split(";")
    .map((item) => item.trim())
    .filter((item) => item !== "");
}

/**
 * One element of the interpreter's line. Inside quotes all its signs are plain text but for the two that are refused;
 * and it would cut the line off at a line break.
 */
function quoted(element: string): string {
  if (/["%\r\n]/.test(element)) throw new CliArgumentError(element);
  if (/^[\w\\/:.-]+$/.test(element)) return element;
  // The program behind the script would read a last backslash as one that hides the quote.
  return `"${element.replace(/\\+$/, "$&$&")}"`;
}
