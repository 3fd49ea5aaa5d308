import { finished } from "node:stream/promises";
import { LocalSandboxProvider } from "@quorvane-ai/kiv-sandbox-local";
import { SandboxUnavailableError } from "@quorvane-ai/kiv-sandbox-policy";
import { childEnv, type ManagedProcess } from "@quorvane-ai/kiv-subprocess";
import { LocalSubprocessRuntime } from "@quorvane-ai/kiv-subprocess-local";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { Context } from "@quorvane-ai/trellon";

const GRACE_MS = 2_000;
const KEPT_BYTES = 256 * 1024;

export interface Command {
  argv: readonly string[];
  cwd: string;
  /** Its whole environment. */
  env: Readonly<Record<string, string>>;
  /** The directories that the sandbox lets it write to. */
  writable: readonly string[];
  /** Only bubblewrap can hide a directory: in every other sandbox all files can be read. */
  hidden: { directory: string; butWritable: readonly string[]; butReadable: readonly string[] };
  signal: AbortSignal;
}

export interface CommandEnd {
  exitCode: number | null;
  /** The beginning of both streams, as they came. */
  output: string;
  /** False on a machine without a sandbox. */
  isConfined: boolean;
}

/** Runs commands in the harness's write sandbox where the machine has one, and leaves none of their processes behind. */
export class CommandHost {
  private readonly root = new Context();
  private readonly plugins = [this.root.plugin(LocalSubprocessRuntime), this.root.plugin(LocalSandboxProvider)];

  async run(command: Command): Promise<CommandEnd> {
    for (const plugin of this.plugins) await plugin;
    const { cwd, signal } = command;
    const confined = await this.confine(command);
    const inherited = Object.fromEntries(Object.keys(childEnv()).map((name) => [name, undefined]));
    const child = this.root.subprocess.spawn({
      ...(confined ?? { argv: command.argv }),
      cwd,
      env: { ...inherited, ...command.env },
      stdio: { stdin: "ignore", stdout: "pipe", stderr: "pipe" },
      graceMs: GRACE_MS,
      signal,
    });
    return { ...(await endOf(child)), isConfined: confined !== undefined };
  }

  async close(): Promise<void> {
    for (const plugin of this.plugins) await plugin.dispose();
  }

  private async confine({ argv, cwd, writable, hidden, signal }: Command) {
    const policy = { mode: "workspace-write", workspaceRoot: cwd, additionalWritableRoots: writable } as const;
    try {
      const { argv: line, killAtOnce } = await this.root.sandbox.confine(argv, policy, signal, { cwd });
      if (!line[0]?.endsWith("/bwrap")) return { argv: line, killAtOnce };
      // Last of all mounts, so that no writable parent brings the directory back.
      const mounts = [
        ["--tmpfs", hidden.directory],
        ...hidden.butWritable.map((path) => ["--bind", path, path]),
        ...hidden.butReadable.map((path) => ["--ro-bind", path, path]),
        ["--remount-ro", hidden.directory],
      ];
      return { argv: line.toSpliced(line.indexOf("--"), 0, ...mounts.flat()), killAtOnce };
    } catch (error) {
      if (error instanceof SandboxUnavailableError) return undefined;
      throw error;
    }
  }
}

async function endOf(child: ManagedProcess): Promise<Omit<CommandEnd, "isConfined">> {
  const streams = [child.stdout, child.stderr].filter((stream) => stream !== undefined);
  const chunks: Buffer[] = [];
  let size = 0;
  const keep = (chunk: Buffer): void => {
    if (size < KEPT_BYTES) chunks.push(chunk);
    size += chunk.length;
  };
  const drained = Promise.allSettled(streams.map((stream) => finished(stream.on("data", keep))));
  try {
    const { exitCode } = await child.done;
    child.terminate();
    await child.waitForExit();
    // A daemon that got away may hold the pipes open for ever.
    await waitFor(drained, AbortSignal.timeout(GRACE_MS)).catch(() => undefined);
    return { exitCode, output: Buffer.concat(chunks).toString() };
  } finally {
    for (const stream of streams) stream.destroy();
  }
}
