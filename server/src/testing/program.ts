import { spawn } from "node:child_process";
import { join } from "node:path";
import type { Environment } from "../assembly/server.ts";
import { Client, cookieOf, dataOf } from "./client.ts";
import { scratchDirectory, type Scope } from "./scratch.ts";
import { WatchedProcess } from "./watched-process.ts";

const LAUNCHER = join(import.meta.dirname, "../../../plenvaro");

/** A person's computer, on which the real program is run as they would run it. */
export class Computer {
  readonly home: string;
  /** Where the program keeps its data when nothing is said. */
  readonly dataDir: string;
  private readonly processes: WatchedProcess[] = [];

  constructor(scope: Scope) {
    this.home = scratchDirectory(scope, () => Promise.all(this.processes.map((running) => running.kill())));
    this.dataDir = join(this.home, ".plenvaro", "data");
  }

  /** With a home, a search path and a free port, and no variable besides those that are given. */
  run(args: readonly string[], env: Environment = {}): WatchedProcess {
    const base = { HOME: this.home, PATH: process.env.PATH, PLENVARO_PORT: "0" };
    const running = new WatchedProcess(spawn(LAUNCHER, args, { cwd: this.home, env: { ...base, ...env } }));
    this.processes.push(running);
    return running;
  }

  /** Settles when the server listens. */
  async serve(env: Environment = {}): Promise<Program> {
    const running = this.run(["serve"], env);
    return new Program(running, await running.waitForOutput(/已启动：(\S+)\n/));
  }
}

export class Program {
  readonly process: WatchedProcess;
  readonly url: string;
  /** Without a credential. */
  readonly stranger = new Client(() => this.url);

  constructor(running: WatchedProcess, url: string) {
    this.process = running;
    this.url = url;
  }

  /** The token in the link that the start printed. */
  entryToken(): Promise<string> {
    return this.process.waitForOutput(/#plenvaro-enter=(\S+)\n/);
  }

  /** Uses the printed link up, as a browser would. Gives the owner, with the cookie and their assignment. */
  async signIn(): Promise<Client> {
    const entered = await this.stranger.post("/v1/auth/verify", { token: await this.entryToken() });
    const browser = this.stranger.with({ cookie: cookieOf(entered) });
    const { assignments } = await dataOf(browser.get<{ assignments: { id: string }[] }>("/v1/me"));
    return browser.with({ "x-assignment": assignments[0]?.id ?? "" });
  }
}
