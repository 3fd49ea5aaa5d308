import type * as NodePty from "@lydell/node-pty";
import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type { ProcessOutcome, TerminalSpec } from "@quorvane-ai/kiv-subprocess";
import { access } from "node:fs/promises";
import { constants } from "node:os";
import { hideDescriptor, withSigusr1Unblocked } from "../libc.ts";
import { TerminalInput } from "./terminal-input.ts";

/** A program that runs in a terminal which the harness holds the other side of. */
export interface PseudoTerminal {
  readonly pid: number;
  /** The program's end. By then, all that was printed has been handed over. */
  readonly done: Promise<ProcessOutcome>;
  /** The function returned ends it. */
  onData(listener: (bytes: Buffer) => void): () => void;
  write(data: string | Uint8Array): void;
  /** Keeps the programs from printing on. What is left when they have ended comes all the same. */
  pause(): void;
  resume(): void;
  resize(cols: number, rows: number): void;
  /** Signals the program, or whoever has its id by now. Windows has no signals: there the terminal closes, once. */
  kill(signal: NodeJS.Signals): void;
}

/** What the library's terminals have beyond its types, except on Windows. */
interface PosixTerminal extends NodePty.IPty {
  readonly fd: number;
  on(event: "close", listener: () => void): void;
}

/** The library drops what it hasn't read 200 ms after the program's end. */
const END_CHECK_MS = 50;

const loadNodePty = createLazyRequire<typeof NodePty>("@lydell/node-pty", import.meta.url);

export async function openPseudoTerminal(spec: TerminalSpec, env: Record<string, string>): Promise<PseudoTerminal> {
  // Without its directory, a terminal would open, print that, and close.
  await access(spec.cwd);
  const { argv, cwd, cols, rows } = spec;
  const [program = "", ...args] = argv;
  const nodePty = loadNodePty();
  const fork = (): NodePty.IPty => nodePty.spawn(program, args, { cwd, env, cols, rows, encoding: null });
  const terminal = process.platform === "linux" ? withSigusr1Unblocked(fork) : fork();
  if (process.platform === "linux") keepFromChildren(terminal as PosixTerminal);
  const input = process.platform === "win32" ? undefined : openInput(terminal as PosixTerminal);
  let ended = false;
  let closes = false;
  let endCheck: NodeJS.Timeout | undefined;

  const resume = (): void => {
    clearInterval(endCheck);
    terminal.resume();
  };
  return {
    pid: terminal.pid,
    done: new Promise((resolve) => {
      terminal.onExit(({ exitCode, signal }) => {
        ended = true;
        clearInterval(endCheck);
        resolve(signal ? { exitCode: null, signal: signalName(signal) } : { exitCode, signal: null });
      });
    }),
    // These are bytes, but on Windows texts.
    onData(listener) {
      const subscription = terminal.onData((data) => listener(Buffer.from(data)));
      return () => subscription.dispose();
    },
    write: (data) => (input ? input.write(data) : terminal.write(Buffer.from(data).toString())),
    pause() {
      if (!isRunning(terminal.pid)) return;
      terminal.pause();
      clearInterval(endCheck);
      endCheck = setInterval(() => {
        if (!isRunning(terminal.pid)) resume();
      }, END_CHECK_MS);
    },
    resume,
    resize(cols, rows) {
      // The descriptor of a terminal that has ended may be another one's by now.
      if (!ended) terminal.resize(cols, rows);
    },
    kill(signal) {
      if (process.platform !== "win32") terminal.kill(signal);
      else if (!closes) {
        closes = true;
        terminal.kill();
      }
    },
  };
}

/** The library leaves the harness's side open in every later child, which could then type into a shell without a sandbox. */
function keepFromChildren(terminal: PosixTerminal): void {
  try {
    hideDescriptor(terminal.fd);
  } catch (error) {
    terminal.kill("SIGKILL");
    throw error;
  }
}

function openInput(terminal: PosixTerminal): TerminalInput {
  const input = new TerminalInput(terminal.fd);
  terminal.on("close", () => input.close());
  return input;
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

function signalName(number: number): NodeJS.Signals | null {
  const found = Object.entries(constants.signals).find(([, value]) => value === number);
  return (found?.[0] as NodeJS.Signals | undefined) ?? null;
}
