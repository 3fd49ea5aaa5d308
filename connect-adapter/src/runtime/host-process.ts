import { join } from "node:path";
import { killTree, startTool, type Variables } from "@plenvaro/core/command-line";
import type { SupervisorFile } from "./runtime-files.ts";

export interface HostOptions {
  version: string;
  /** Where that version is installed. */
  directory: string;
  env: Variables;
  onReady: (port: number) => void;
  /** Gets what it writes to standard error, line by line. */
  onLine: (line: string) => void;
}

export type HostExit = NonNullable<SupervisorFile["last_exit"]>;

const HOST_FILE = join("node_modules", "@revev-lab", "revev-connector", "dist", "host.js");
/** What the host prints once it listens. */
const HOST_READY_RE = /^listening on http:\S+:(\d+)$/m;
const READY_TIMEOUT_MS = 20_000;
const STOP_GRACE_MS = 4_000;

/** One life of the process that serves the runtime. */
export class HostProcess {
  readonly version: string;
  readonly startedMs = Date.now();
  readonly pid: number | undefined;
  readonly closed: Promise<HostExit>;
  /** Its end was asked for. */
  isStopping = false;
  private readonly child: ReturnType<typeof startTool>;

  constructor({ version, directory, env, onReady, onLine }: HostOptions) {
    this.version = version;
    const child = startTool(process.execPath, [join(directory, HOST_FILE)], {
      cwd: directory,
      env,
      stdio: ["pipe", "pipe", "pipe"],
    });
    this.child = child;
    this.pid = child.pid;
    const overdue = setTimeout(() => this.kill(), READY_TIMEOUT_MS).unref();
    let printed: string | undefined = "";
    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      if (printed === undefined) return;
      printed += text;
      const port = HOST_READY_RE.exec(printed)?.[1];
      if (port === undefined) return;
      printed = undefined;
      clearTimeout(overdue);
      if (!this.isStopping) onReady(Number(port));
    });
    child.stderr?.setEncoding("utf8").on("data", (text: string) => {
      for (const line of text.split("\n")) if (line.trim() !== "") onLine(line);
    });
    // It may end before it has read that its input is closed.
    child.stdin?.on("error", () => undefined);
    child.on("error", (error) => onLine(error.message));
    this.closed = new Promise((resolve) => {
      child.on("close", (code, signal) => {
        clearTimeout(overdue);
        resolve({ code, signal, at: new Date().toISOString() });
      });
    });
  }

  /** Asks it to finish what it is doing, and waits for its end. */
  async end(): Promise<void> {
    this.isStopping = true;
    this.child.stdin?.end();
    const overdue = setTimeout(() => this.kill(), STOP_GRACE_MS);
    await this.closed;
    clearTimeout(overdue);
  }

  private kill(): void {
    killTree(this.child, { signal: "SIGKILL" });
  }
}
