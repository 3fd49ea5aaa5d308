import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, realpath, rm } from "node:fs/promises";
import { globSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import type { TestContext } from "node:test";
import type { SessionEvent } from "@quorvane-ai/kiv-session";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";

const PROGRAM = join(import.meta.dirname, "../../../kiv");
/** What a start says on a machine that is busy with other things. */
const SLOW_START = /^kiv: still waiting for .*\n/m;

export interface Ending {
  /** The exit status, or the signal that killed it. */
  readonly status: number | string;
  readonly stdout: string;
  readonly stderr: string;
}

interface Run {
  readonly child: ChildProcess;
  readonly ending: Promise<Ending>;
}

/** A person's machine: a harness home that doesn't exist yet, and a project to work in. */
export class Machine {
  readonly home: string;
  readonly project: string;
  private readonly started: Run[] = [];
  private readonly environment: Readonly<Record<string, string>>;

  private constructor(directory: string, environment: Readonly<Record<string, string>>) {
    this.home = join(directory, "home");
    this.project = join(directory, "project");
    this.environment = environment;
  }

  static async create(t: TestContext, environment: Readonly<Record<string, string>> = {}): Promise<Machine> {
    const directory = await realpath(await mkdtemp(join(tmpdir(), "kiv-headless-")));
    const machine = new Machine(directory, environment);
    t.after(async () => {
      // After a failure, programs may still be running and writing there.
      for (const { child } of machine.started) child.kill("SIGKILL");
      await Promise.all(machine.started.map(({ ending }) => ending));
      await rm(directory, { recursive: true, force: true });
    });
    await mkdir(machine.project);
    return machine;
  }

  start(...args: string[]): Run {
    // Every home is new, and with a cache of its own each start would compile everything.
    const { PATH = "", HOME = "", NODE_COMPILE_CACHE = "" } = process.env;
    const child = spawn(PROGRAM, args, {
      cwd: this.project,
      env: { PATH, HOME, NODE_COMPILE_CACHE, KIV_HOME: this.home, ...this.environment },
      stdio: ["ignore", "pipe", "pipe"],
    });
    const finish = async (): Promise<Ending> => {
      const [stdout, stderr, [code, signal]] = await Promise.all([
        text(child.stdout),
        // A test may have stopped reading it.
        text(child.stderr).catch(() => ""),
        once(child, "exit") as Promise<[number | null, string | null]>,
      ]);
      return { status: code ?? signal ?? "", stdout, stderr: stderr.replace(SLOW_START, "") };
    };
    const run = { child, ending: finish() };
    this.started.push(run);
    return run;
  }

  run(...args: string[]): Promise<Ending> {
    return this.start(...args).ending;
  }

  /** The log of a session as it is on the disk. Fails for a torn line, and for events that don't hang together. */
  async eventsOf(sessionId: string): Promise<SessionEvent[]> {
    const [path = ""] = globSync(join(this.home, "sessions", "*", sessionId, "v4.jsonl"));
    const lines = (await readFile(path, "utf8")).trimEnd().split("\n");
    const [header, ...rows] = lines.map((line) => JSON.parse(line) as unknown);
    const restore = sessionFormatCatalog.createRestore(header, { validation: "full" });
    for (const row of rows) restore.decodeRow(row);
    restore.finish();
    return rows as SessionEvent[];
  }
}

export function sessionIdIn(stderr: string): string {
  return /^kiv: session (\S+)$/m.exec(stderr)?.[1] ?? "";
}
