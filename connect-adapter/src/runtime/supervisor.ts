import { EventEmitter, once } from "node:events";
import { existsSync } from "node:fs";
import { writeJsonFile } from "@plenvaro/core";
import type { Variables } from "@plenvaro/core/command-line";
import { messageOf } from "@quorvane-ai/kiv-error";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { hostEnv, type HostEnvInput } from "./host-env.ts";
import { type HostExit, HostProcess } from "./host-process.ts";
import type { RuntimeLayout } from "./layout.ts";
import {
  parseControlFile,
  parseCurrentFile,
  parseSupervisorFile,
  readRuntimeFile,
  type SupervisorFile,
  type SupervisorState,
} from "./runtime-files.ts";

export interface SupervisorOptions extends Omit<HostEnvInput, "dataDir" | "port"> {
  layout: RuntimeLayout;
  /** Asked before each start: another program may have taken the last one. With 0, the host takes a free one. */
  port: () => Promise<number>;
  /** For the host besides, such as the machine's proxy. Asked before each start. */
  env?: () => Promise<Variables>;
  log?: (line: string) => void;
}

const LOOK_MS = 500;
/** The host's own word that starting it again would end the same way. */
const HOST_EXIT_CONFIG = 78;
/** A host that runs for so long has started well, whatever ends it later. */
const HELD_MS = 10_000;
const FIRST_RETRY_MS = 500;
const LONGEST_RETRY_MS = 60_000;

/**
 * Keeps the live version of the runtime running, as the two files of the server ask, and reports in the third. The
 * server and whoever runs this may be two processes.
 */
export class RuntimeSupervisor {
  private readonly options: SupervisorOptions;
  private readonly reports = new EventEmitter().setMaxListeners(0);
  private host: HostProcess | undefined;
  /** The version and restart number that are asked for. Nothing while it is to be still. */
  private wish: string | undefined;
  private state: SupervisorState = "stopped";
  private port = 0;
  private attempts = 0;
  private lastExit: HostExit | undefined;
  private lastLine = "";
  private look: NodeJS.Timeout | undefined;
  private retry: NodeJS.Timeout | undefined;

  constructor(options: SupervisorOptions) {
    this.options = options;
  }

  start(): void {
    // A supervisor that was killed has left its last report.
    const last = readRuntimeFile(this.options.layout.supervisorFile, parseSupervisorFile);
    if (last) {
      this.port = last.port;
      this.report("stopped");
    }
    this.look = setInterval(() => this.follow(), LOOK_MS).unref();
    this.follow();
  }

  /** Where the host listens. Nothing while it doesn't. */
  get runningPort(): number | undefined {
    return this.state === "running" ? this.port : undefined;
  }

  /** Waits while the host is on its way, as after a start of the server. */
  async whenStarted(signal?: AbortSignal | null): Promise<void> {
    while (this.wish !== undefined && (this.state === "stopped" || this.state === "starting")) {
      await once(this.reports, "state", { ...(signal && { signal }) });
    }
  }

  async stop(): Promise<void> {
    clearInterval(this.look);
    clearTimeout(this.retry);
    this.wish = undefined;
    await this.host?.end();
    this.report("stopped");
  }

  private follow(): void {
    const { layout } = this.options;
    const current = readRuntimeFile(layout.currentFile, parseCurrentFile);
    const control = readRuntimeFile(layout.controlFile, parseControlFile);
    const wish = current && control?.desired !== "stop" ? `${current.version} ${control?.restart_seq ?? 0}` : undefined;
    if (wish === this.wish) return;
    this.wish = wish;
    this.attempts = 0;
    clearTimeout(this.retry);
    // Its end starts the next.
    if (this.host) void this.host.end();
    else void this.launch();
  }

  private async launch(): Promise<void> {
    const { wish } = this;
    if (wish === undefined) {
      this.report("stopped");
      return;
    }
    const { port: pickPort, env: askEnv } = this.options;
    const [port, env] = [await pickPort(), await askEnv?.()];
    // Meanwhile something else may have been asked for, which then was launched by itself.
    if (wish !== this.wish || this.host) return;
    this.port = port;
    const host = this.startHost(wish.split(" ", 1)[0] ?? "", env);
    this.host = host;
    this.attempts += 1;
    this.report("starting");
    this.lastExit = await host.closed;
    this.host = undefined;
    this.goOnAfter(host, this.lastExit);
  }

  private startHost(version: string, env: Variables | undefined): HostProcess {
    const { layout, log, encryptionKey, adminToken, trustedHosts } = this.options;
    const given = { encryptionKey, adminToken, trustedHosts, port: this.port, dataDir: layout.dataDir };
    return new HostProcess({
      version,
      directory: layout.versionDir(version),
      env: childEnv({ ...env, ...hostEnv(given) }),
      onReady: (port) => {
        this.port = port;
        this.report("running");
      },
      onLine: (line) => {
        this.lastLine = line.slice(0, 300);
        log?.(line);
      },
    });
  }

  private goOnAfter({ isStopping, startedMs }: HostProcess, { code }: HostExit): void {
    if (isStopping || this.wish === undefined) {
      void this.launch();
      return;
    }
    if (code === HOST_EXIT_CONFIG) {
      this.report("failed");
      return;
    }
    // One that never listened has not started at all, however long it took.
    if (this.state === "running" && Date.now() - startedMs >= HELD_MS) this.attempts = 0;
    const wait = Math.min(FIRST_RETRY_MS * 2 ** Math.max(0, this.attempts - 1), LONGEST_RETRY_MS);
    this.report("backoff", wait);
    this.retry = setTimeout(() => void this.launch(), wait).unref();
  }

  private report(state: SupervisorState, retry_in_ms?: number): void {
    this.state = state;
    this.reports.emit("state");
    const { layout, log } = this.options;
    // After a removal there is nothing to report on, and the directory must not come back.
    if (!existsSync(layout.root)) return;
    const { host, lastExit, lastLine } = this;
    const file: SupervisorFile = {
      state,
      port: this.port,
      attempts: state === "running" ? 0 : this.attempts,
      updated_at: new Date().toISOString(),
      ...(host && { version: host.version, started_at: new Date(host.startedMs).toISOString() }),
      ...(host?.pid !== undefined && { pid: host.pid }),
      ...(lastExit && { last_exit: lastExit }),
      ...(retry_in_ms !== undefined && { retry_in_ms }),
      ...(lastLine && state !== "running" && { last_error: lastLine }),
    };
    try {
      writeJsonFile(layout.supervisorFile, file);
    } catch (error) {
      // The runtime does its work without the report, as on a full disk.
      log?.(`supervisor.json can't be written: ${messageOf(error)}`);
    }
  }
}
