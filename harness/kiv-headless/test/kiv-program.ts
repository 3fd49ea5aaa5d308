import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, realpath, rm } from "node:fs/promises";
import { globSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import type { TestContext } from "node:test";
import type { SessionEvent } from "@quorvane-ai/kiv-session";

const PROGRAM = join(import.meta.dirname, "../../../kiv");

export interface Ending {
  /** The exit status, or the signal that killed it. */
  readonly status: number | string;
  readonly stdout: string;
  readonly stderr: string;
}

/** A person's machine: a harness home that doesn't exist yet, and a project to work in. */
export class Machine {
  readonly home: string;
  readonly project: string;
  private readonly t: TestContext;
  private readonly environment: Readonly<Record<string, string>>;

  private constructor(t: TestContext, directory: string, environment: Readonly<Record<string, string>>) {
    this.t = t;
    this.home = join(directory, "home");
    this.project = join(directory, "project");
    this.environment = environment;
  }

  static async create(t: TestContext, environment: Readonly<Record<string, string>> = {}): Promise<Machine> {
    const directory = await realpath(await mkdtemp(join(tmpdir(), "kiv-headless-")));
    t.after(() => rm(directory, { recursive: true, force: true }));
    const machine = new Machine(t, directory, environment);
    await mkdir(machine.project);
    return machine;
  }

  start(...args: string[]): { readonly child: ChildProcess; readonly ending: Promise<Ending> } {
    const { PATH = "", HOME = "" } = process.env;
    const child = spawn(PROGRAM, args, {
      cwd: this.project,
      env: { PATH, HOME, KIV_HOME: this.home, ...this.environment },
      stdio: ["ignore", "pipe", "pipe"],
    });
    this.t.after(() => child.kill("SIGKILL"));
    const finish = async (): Promise<Ending> => {
      const [stdout, stderr, [code, signal]] = await Promise.all([
        text(child.stdout),
        // A test may have stopped reading it.
        text(child.stderr).catch(() => ""),
        once(child, "exit") as Promise<[number | null, string | null]>,
      ]);
      return { status: code ?? signal ?? "", stdout, stderr };
    };
    return { child, ending: finish() };
  }

  run(...args: string[]): Promise<Ending> {
    return this.start(...args).ending;
  }

  /** The log of a session as it is on the disk. Fails for a torn line. */
  async eventsOf(sessionId: string): Promise<SessionEvent[]> {
    const [path = ""] = globSync(join(this.home, "sessions", "*", sessionId, "v4.jsonl"));
    const lines = (await readFile(path, "utf8")).trimEnd().split("\n");
    return lines.slice(1).map((line) => JSON.parse(line) as SessionEvent);
  }
}

export function sessionIdIn(stderr: string): string {
  return /^kiv: session (\S+)$/m.exec(stderr)?.[1] ?? "";
}
