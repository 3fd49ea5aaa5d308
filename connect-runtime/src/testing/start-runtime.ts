/*
 * Runs `host.ts` as a child process and talks to it over HTTP. The constructor makes the data
 * directory and keys once; `start` and `kill` can then alternate, and each new process finds the
 * same directory and keys. `admin` and `execute` both go through `ask`, which uses the `url` that
 * the latest `start` read from the process's output. The scope ends the process and removes the
 * directory.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** A test, or whatever else ends a runtime: `node:test`'s context fits. */
export interface Scope {
  after(end: () => unknown): void;
}

export interface StartOptions {
  /** From each stand-in's `origins`. */
  origins?: readonly string[];
  /**
   * Overrides the settings made here, and is in turn overridden by what one call of `start` is
   * given.
   */
  env?: Readonly<Record<string, string>>;
}

/** The real runtime as a process, with a directory that outlasts it. */
export class RunningRuntime {
  readonly adminToken = randomBytes(32).toString("hex");
  readonly dataDir: string;
  /**
   * Empty until `start` has settled, and replaced by each later start.
   */
  url = "";
  private readonly env: Readonly<Record<string, string>>;
  private child: ChildProcess | undefined;
  private printed = "";

  constructor(scope: Scope, { origins = [], env = {} }: StartOptions) {
    this.dataDir = mkdtempSync(join(tmpdir(), "connect-runtime-"));
    this.env = {
      REVEV_CONNECT_DATA_DIR: this.dataDir,
      REVEV_CONNECT_ENCRYPTION_KEY: randomBytes(32).toString("hex"),
      REVEV_CONNECT_ADMIN_TOKEN: this.adminToken,
      REVEV_CONNECT_BLOCKED_PROXIES: "*",
      // It ends with a test that is cut off, too.
      PLENVARO_STOP_ON_STDIN_END: "1",
      REVEV_CONNECT_ORIGINS: origins.join(","),
      ...env,
    };
    // Registered before any process exists, so the directory goes away even if starting fails. The
    // kill is awaited first, since a living process could still write there.
    scope.after(async () => {
      await this.kill();
      rmSync(this.dataDir, { recursive: true, force: true });
    });
  }

  /** All that every life of it has printed. */
  output(): string {
    return this.printed;
  }

  /** Settles when it listens. Each life has another port, unless `env` says which. */
  async start(env: Readonly<Record<string, string>> = {}): Promise<this> {
    const main = join(import.meta.dirname, "../host.ts");
    // `env` replaces the environment instead of adding to it, so variables of the test process
    // don't reach the runtime. Stdin is a pipe that closes when the parent dies, which the stop
    // setting above relies on.
    const child = spawn(process.execPath, [main], { env: { ...this.env, ...env }, stdio: ["pipe", "pipe", "pipe"] });
    this.child = child;
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding("utf8").on("data", (text: string) => (this.printed += text));
    }
    const listening = new Promise<string>((resolve) => {
      child.stdout.on("data", (text: string) => resolve(/^listening on (\S+)$/m.exec(text)?.[1] ?? ""));
    });
    // "close" comes after the output streams have ended, unlike "exit", so the error can quote all
    // that was printed.
    const ended = once(child, "close").then(([code]) => {
      throw new Error(`The runtime ended with ${String(code)}:\n${this.printed}`);
    });
    // A later `kill` rejects this promise as well, and by then that is no failure.
    ended.catch(() => undefined);
    this.url = await Promise.race([listening, ended]);
    return this;
  }

  async kill(signal: NodeJS.Signals = "SIGKILL"): Promise<void> {
    const { child } = this;
    // A process that has ended has either an exit code or a signal set. Waiting for "close" then
    // could hang, as the event may have passed.
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    // Listened for before the signal is sent, so the event can't be missed.
    const closed = once(child, "close");
    child.kill(signal);
    await closed;
  }

  /** With the admin token. */
  admin<Data = unknown>(method: string, path: string, body?: unknown): Promise<Answer<Data>> {
    return this.ask<Data>(method, path, this.adminToken, body);
  }

  /** An action, with a runtime token. */
  execute(
    action: string,
    input: Record<string, unknown>,
    { token, connection, key }: { token: string; connection?: string; key?: string },
  ): Promise<Answer<unknown>> {
    const headers = {
      ...(connection && { "x-revev-connector-alias": connection }),
      ...(key && { "idempotency-key": key }),
    };
    return this.ask("POST", `/v1/actions/${action}/execute`, token, { input }, headers);
  }

  /**
   * Doesn't throw on an HTTP error: the status is part of the answer. The body has to be JSON, or
   * parsing it rejects.
   */
  async ask<Data = unknown>(
    method: string,
    path: string,
    token: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<Answer<Data>> {
    const response = await fetch(this.url + path, {
      method,
      headers: { authorization: `Bearer ${token}`, "content-type": "application/json", ...headers },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    const answer = (await response.json()) as Omit<Answer<Data>, "status" | "code">;
    // Failures carry their code as `errorCode` or as `error.code`; tests read `code` for both.
    // `status` comes after the spread, so the HTTP status wins over a field of that name.
    return { ...answer, status: response.status, code: answer.errorCode ?? answer.error?.code };
  }
}

export interface Answer<Data> {
  status: number;
  data: Data;
  /** Of a failure, in whichever form it came. */
  code: string | undefined;
  error?: { code: string; message: string };
  errorCode?: string;
}

export function startRuntime(scope: Scope, options: StartOptions = {}): Promise<RunningRuntime> {
  return new RunningRuntime(scope, options).start();
}
