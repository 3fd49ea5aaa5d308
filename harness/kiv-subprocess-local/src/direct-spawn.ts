import type { ProcessOutcome, SubprocessSpec } from "@quorvane-ai/kiv-subprocess";
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import type { ContainmentOwner } from "./containment.ts";
import { linuxProcessGroupLiveMember } from "./inspect/linux-process.ts";
import { OwnedProcess } from "./managed-process.ts";
import { ProcessGroupOwner } from "./process-group.ts";
import { ProcessTreeOwner, taskkill } from "./process-tree.ts";
import { settlesWithin } from "./settles-within.ts";
import type { Spills } from "./spills.ts";
import { type ChildChannels, openChannels } from "./stdio.ts";

/** How long output is waited for on Windows when a descendant keeps the streams open. */
const LAST_OUTPUT_MS = 250;

/** Starts the program as a child of the harness, held by its process group or, on Windows, by its tree. */
export function spawnSubprocess(
  spec: SubprocessSpec,
  env: Record<string, string>,
  spills: Spills,
  platform = process.platform,
): OwnedProcess {
  const channels = openChannels(spec.stdio, platform);
  const child = start(spec, env, channels, platform);
  const direct = child instanceof Error ? Promise.reject(child) : directChildResult(child, spec.cwd);
  const running = child instanceof Error ? undefined : child;
  return new OwnedProcess(
    spec,
    {
      pid: running?.pid,
      direct: running && platform === "win32" ? afterLastOutput(direct, running) : direct,
      owner: fallbackOwner(running?.pid, direct, platform),
      end: (descriptor) => channels.end(descriptor, running),
    },
    spills,
  );
}

function start(
  spec: SubprocessSpec,
  env: Record<string, string>,
  channels: ChildChannels,
  platform: NodeJS.Platform,
): ChildProcess | Error {
  const [program = "", ...args] = spec.argv;
  try {
    return spawn(program, args, {
      cwd: spec.cwd,
      env,
      stdio: channels.plan,
      // Elsewhere the child leads a session and a group of its own; on Windows it would get a console window.
      detached: platform !== "win32",
      windowsHide: true,
    });
  } catch (error) {
    // Some faults, such as arguments that are too long, are thrown, and others come as an "error" event.
    return explained(error as Error, spec.cwd);
  } finally {
    channels.handOver();
  }
}

/** How the child itself ends, whichever of its events comes first. */
function directChildResult(child: ChildProcess, cwd: string): Promise<ProcessOutcome> {
  return new Promise((resolve, reject) => {
    child.once("exit", (exitCode, signal) => resolve({ exitCode, signal }));
    child.once("error", (error) => reject(explained(error, cwd)));
  });
}

/** On Windows, output can arrive well after the "exit" event. */
async function afterLastOutput(direct: Promise<ProcessOutcome>, child: ChildProcess): Promise<ProcessOutcome> {
  const closed = new Promise((resolve) => child.once("close", resolve));
  const outcome = await direct;
  await settlesWithin(closed, LAST_OUTPUT_MS);
  return outcome;
}

function explained(error: NodeJS.ErrnoException, cwd: string): Error {
  // The system says the same of a missing program and of a missing directory.
  if (error.code === "ENOENT" && !existsSync(cwd)) error.message += ` (the working directory ${cwd} is missing)`;
  if (error.code === "E2BIG") error.message += " (the system takes no arguments that long: put long text into a file)";
  return error;
}

function fallbackOwner(pid: number | undefined, direct: Promise<unknown>, platform: NodeJS.Platform): ContainmentOwner {
  const ended = direct.catch(() => undefined);
  if (pid === undefined) return nothingToOwn;
  if (platform === "win32") return new ProcessTreeOwner(pid, ended, taskkill);
  return new ProcessGroupOwner(pid, ended, platform === "linux" ? linuxProcessGroupLiveMember : undefined);
}

const nothingToOwn: ContainmentOwner = {
  signal: () => undefined,
  waitForExit: () => Promise.resolve(),
  terminateForHostExit: () => undefined,
};
