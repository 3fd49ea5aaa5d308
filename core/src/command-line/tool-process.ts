import { type ChildProcess, spawn, type SpawnOptions } from "node:child_process";
import { cliSpawnSpec, systemProgram, type Variables } from "./spawn-spec.ts";

export interface ToolOptions extends Pick<SpawnOptions, "cwd" | "stdio"> {
  /** The whole environment. The server's own holds keys, so it is never taken by itself. */
  env: Variables;
}

/**
 * Starts a command-line tool, without a shell or a window. Off Windows it leads a process group of its own, so that
 * `killTree` reaches whatever it starts.
 */
export function startTool(bin: string, args: readonly string[], { env, ...options }: ToolOptions): ChildProcess {
  const { command, args: given, windowsVerbatimArguments } = cliSpawnSpec(bin, args, { env });
  return spawn(command, given, {
    ...options,
    env: { ...env },
    detached: process.platform !== "win32",
    windowsHide: true,
    ...(windowsVerbatimArguments && { windowsVerbatimArguments }),
  });
}

export interface KillTreeOptions {
  platform?: NodeJS.Platform;
  signal?: NodeJS.Signals;
  env?: Variables;
  /** Starts a program that nobody waits for. */
  run?: (command: string, args: string[]) => void;
}

/** Ends a tool together with everything that it has started. It doesn't wait for the end. */
export function killTree(
  child: Pick<ChildProcess, "pid" | "kill">,
  { platform = process.platform, signal = "SIGTERM", env = process.env, run = runDetached }: KillTreeOptions = {},
): void {
  const { pid } = child;
  if (pid === undefined) child.kill(signal);
  else if (platform === "win32") run(systemProgram(env, "taskkill.exe"), ["/PID", String(pid), "/T", "/F"]);
  else if (!signalGroup(pid, signal)) child.kill(signal);
}

/** False when there is no such group: the child leads none, or all have ended. */
function signalGroup(pid: number, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(-pid, signal);
  } catch {
    return false;
  }
}

function runDetached(command: string, args: string[]): void {
  const program = spawn(command, args, { detached: true, stdio: "ignore", windowsHide: true });
  // There is nothing left to do about a process that can't be ended.
  program.on("error", () => undefined).unref();
}
