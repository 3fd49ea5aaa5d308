/*
 * Installs a pinned release into a staging directory, checks it there, moves it to the directory
 * of its version and then writes the file that names the live version, which the supervisor
 * follows. `install` answers while `work` goes on and changes the shared job record; callers get
 * copies of it. The flags and that record keep an installation and a removal from starting during
 * one another. A removal asks the supervisor to stop through the control file and waits for its
 * report before it deletes the directory.
 */
import { existsSync } from "node:fs";
import { cp, mkdir, rename, rm } from "node:fs/promises";
import { type Clock, systemClock, writeJsonFile } from "@plenvaro/core";
import { findNpm, startTool, type Variables } from "@plenvaro/core/command-line";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { messageOf } from "@quorvane-ai/kiv-error";
import { sleep } from "@quorvane-ai/kiv-util-values";
import { type InstallJob, installFailureCode, isRunning, LocalRuntimeError } from "./install-job.ts";
import type { RuntimeLayout } from "./layout.ts";
import { nodeVersionSatisfies } from "./node-version.ts";
import { outputLines } from "./output-lines.ts";
import type { ConnectorRelease } from "./release.ts";
import {
  type ControlFile,
  type CurrentFile,
  parseControlFile,
  parseCurrentFile,
  parseSupervisorFile,
  readRuntimeFile,
  type SupervisorFile,
} from "./runtime-files.ts";
import { defaultVerify, type Verify } from "./verify.ts";

export interface InstallerOptions {
  layout: RuntimeLayout;
  /** The pinned release. Where the runtime's sources lie, it is packed first. */
  release: () => Promise<ConnectorRelease>;
  /** Names the proxy and the registry that npm itself comes from, should it be missing. */
  env?: () => Promise<Variables>;
  clock?: Clock;
  verify?: Verify;
  stopWaitMs?: number;
}

export interface RevevConnectorInstaller {
  /** Answers at once. The work goes on, and `job` tells how far it is. */
  install(): Promise<InstallJob>;
  cancel(): void;
  job(): InstallJob | undefined;
  rollback(): CurrentFile;
  remove(): Promise<void>;
}

const STOP_POLL_MS = 250;
const LONGEST_DETAIL = 200;

/** Puts versions of the runtime side by side, and says which one is live. */
export function createRevevConnectorInstaller({
  layout,
  release: releaseOf,
  env = async () => childEnv(),
  clock = systemClock,
  verify = defaultVerify(),
  stopWaitMs = 20_000,
}: InstallerOptions): RevevConnectorInstaller {
  let job: InstallJob | undefined;
  let isPreparing = false;
  let isRemoving = false;
  let cancelling = new AbortController();

  const current = (): CurrentFile | undefined => readRuntimeFile(layout.currentFile, parseCurrentFile);
  // `install` sets `isPreparing` until there is a job to look at, so a second call is refused even
  // while the release is still being packed.
  const isBusy = (): boolean => isPreparing || (job !== undefined && isRunning(job));

  const control = (): ControlFile | undefined => readRuntimeFile(layout.controlFile, parseControlFile);
  // Keeps `restart_seq`, since the supervisor takes a changed number for a request to restart.
  const wish = (desired: ControlFile["desired"]): void => {
    const file: ControlFile = { desired, restart_seq: control()?.restart_seq ?? 0, updated_at: clock.now() };
    writeJsonFile(layout.controlFile, file);
  };

  // The supervisor reads this file again and again, so writing it is what switches the host to
  // `version`.
  const makeLive = (version: string, previous: string | undefined): CurrentFile => {
    const file: CurrentFile = { version, ...(previous && { previous }), installed_at: clock.now() };
    writeJsonFile(layout.currentFile, file);
    return file;
  };

  const work = async (running: InstallJob, release: ConnectorRelease, signal: AbortSignal): Promise<void> => {
    // Lies beside the version directories, so the rename at the end is a move within one parent.
    const staging = layout.stagingDir(release.version, Date.parse(running.started_at));
    try {
      if (!nodeVersionSatisfies(process.version, release.node)) {
        throw coded("UNSUPPORTED_NODE", `要 Node.js ${release.node}，这里是 ${process.version}`);
      }
      await mkdir(layout.root, { recursive: true, mode: 0o700 });
      await cp(release.directory, staging, { recursive: true });
      running.phase = "installing";
      const npm = await findNpm({ directory: layout.root, env: await env(), signal });
      await installPackages(npm, staging, layout, signal);
      // npm's progress isn't followed: the count stays 0 until `npm ci` has ended, then jumps to
      // the total.
      running.fetched = running.total;
      running.phase = "verifying";
      const reason = await verify(staging);
      if (reason !== undefined) throw coded("VERIFY_FAILED", reason);
      // `verify` doesn't get the signal, so a cancellation during it takes effect here, before the
      // version goes live.
      signal.throwIfAborted();
      const home = layout.versionDir(release.version);
      // Left from an installation that was rolled back.
      await rm(home, { recursive: true, force: true });
      await rename(staging, home);
      // Only after the rename, or the file could name a directory that isn't there yet.
      makeLive(release.version, current()?.version);
      // As a removal that failed has left it.
      if (control()?.desired === "stop") wish("run");
      running.phase = "installed";
    } catch (error) {
      // A killed npm ends with an error of its own, so the signal is asked first.
      const code = signal.aborted ? "CANCELLED" : (error as NodeJS.ErrnoException).code;
      const detail = code ?? messageOf(error).slice(0, LONGEST_DETAIL);
      Object.assign(running, { phase: "failed", code: installFailureCode(code), detail });
    } finally {
      // After success the directory has moved away, and `force` lets that pass. A rejection here
      // would go unhandled, as nobody awaits `work`.
      await rm(staging, { recursive: true, force: true }).catch(() => undefined);
    }
  };

  return {
    async install() {
      if (isBusy()) throw new LocalRuntimeError("已经在下载了", "conflict");
      if (isRemoving) throw new LocalRuntimeError("正在删除，删完再装", "busy");
      isPreparing = true;
      // Packing can be cancelled as well.
      cancelling = new AbortController();
      try {
        const release = await releaseOf();
        if (current()?.version === release.version) throw new LocalRuntimeError("这一版已经装好了", "conflict");
        const { version, packages: total } = release;
        job = { phase: "preparing", version, started_at: clock.now(), fetched: 0, total };
        void work(job, release, cancelling.signal);
        // `work` runs up to its first await before this copy is made: on an unsupported Node.js
        // the answer already says "failed".
        return { ...job };
      } finally {
        isPreparing = false;
      }
    },
    cancel: () => cancelling.abort(),
    job: () => job && { ...job },
    // Swaps the two: live 1.3.0 with previous 1.2.0 becomes live 1.2.0 with previous 1.3.0, so a
    // second call goes back again.
    rollback() {
      const live = current();
      if (!live?.previous || !existsSync(layout.versionDir(live.previous)))
        throw new LocalRuntimeError("没有可以回退的上一版", "not_installed");
      return makeLive(live.previous, live.version);
    },
    async remove() {
      if (isBusy()) throw new LocalRuntimeError("正在下载，先取消", "busy");
      if (!existsSync(layout.root)) return;
      isRemoving = true;
      try {
        wish("stop");
        // When the time is up, only a report that still names a process stops the removal.
        if ((await stoppedSupervisor(layout, stopWaitMs))?.pid !== undefined) {
          throw new LocalRuntimeError("连接器还在运行，没能停下来；稍后再试", "busy");
        }
        await rm(layout.root, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 });
        job = undefined;
      } finally {
        isRemoving = false;
      }
    },
  };
}

/** The supervisor's last word, once it has stopped or the time is up. */
async function stoppedSupervisor(layout: RuntimeLayout, patienceMs: number): Promise<SupervisorFile | undefined> {
  // Monotonic, so a changed system clock doesn't alter the wait.
  const giveUpAt = performance.now() + patienceMs;
  for (;;) {
    const supervisor = readRuntimeFile(layout.supervisorFile, parseSupervisorFile);
    // A report that is absent or can't be read counts as stopped.
    const hasStopped = !supervisor || (supervisor.state === "stopped" && supervisor.pid === undefined);
    if (hasStopped || performance.now() >= giveUpAt) return supervisor;
    await sleep(STOP_POLL_MS);
  }
}

/** npm checks each package against the lock file. Nothing in them is run. */
async function installPackages(
  npm: string,
  directory: string,
  layout: RuntimeLayout,
  signal: AbortSignal,
): Promise<void> {
  const options = ["--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=error", `--cache=${layout.npmCache}`];
  const child = startTool(process.execPath, [npm, "ci", "--offline", ...options], {
    cwd: directory,
    env: childEnv(),
    stdio: ["ignore", "pipe", "pipe"],
  });
  const { lines, exit } = await outputLines(child, signal);
  if (exit === 0) return;
  // From "npm error code ENOSPC" it takes "ENOSPC", which becomes "disk_full". Without such a line
  // the last line of output becomes the detail.
  const code = lines.map((line) => /^npm error code (\w+)$/.exec(line)?.[1]).find((found) => found !== undefined);
  throw coded(code, lines.at(-1) ?? `npm ended with ${exit}`);
}

function coded(code: string | undefined, message: string): Error {
  return Object.assign(new Error(message), code && { code });
}
