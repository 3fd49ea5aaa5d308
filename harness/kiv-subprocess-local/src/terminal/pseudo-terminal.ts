import type { ProcessOutcome, TerminalSpec } from "@quorvane-ai/kiv-subprocess";
import { spawn } from "node:child_process";
import { closeSync, constants, openSync } from "node:fs";
import type { Duplex } from "node:stream";
import { ReadStream } from "node:tty";
import { directChildResult } from "../direct-spawn.ts";
import { loadKoffi } from "../koffi.ts";

/** A program that runs in a terminal which the harness holds the other side of. */
export interface PseudoTerminal {
  readonly pid: number;
  readonly done: Promise<ProcessOutcome>;
  /** What the programs print, and what they are typed. */
  readonly stream: Duplex;
  resize(cols: number, rows: number): void;
}

const SET_WINDOW_SIZE: Partial<Record<NodeJS.Platform, number>> = { linux: 0x5414, darwin: 0x80087467 };

/** Only a session's leader that opens the terminal itself gets it as its own, with Ctrl-C and job control. */
const TAKE_TERMINAL = ': <>"$0"; exec "$@"';

interface TerminalCalls {
  readonly grantpt: (terminal: number) => number;
  readonly unlockpt: (terminal: number) => number;
  readonly ptsname: (terminal: number) => string | null;
  readonly resize: (terminal: number, cols: number, rows: number) => void;
}

let calls: TerminalCalls | undefined;

export async function openPseudoTerminal(spec: TerminalSpec, env: Record<string, string>): Promise<PseudoTerminal> {
  const { grantpt, unlockpt, ptsname, resize } = (calls ??= bindTerminalCalls(process.platform));
  const flags = constants.O_RDWR | constants.O_NOCTTY;
  const terminal = openSync("/dev/ptmx", flags);
  let programSide: number | undefined;
  try {
    const path = grantpt(terminal) === 0 && unlockpt(terminal) === 0 ? ptsname(terminal) : null;
    if (path === null) throw new Error("subprocess-local: the system gave no terminal; too many may be open");
    resize(terminal, spec.cols, spec.rows);
    programSide = openSync(path, flags);
    const child = spawn("/bin/sh", ["-c", TAKE_TERMINAL, path, ...spec.argv], {
      cwd: spec.cwd,
      env,
      stdio: [programSide, programSide, programSide],
      detached: true,
    });
    const done = directChildResult(child, spec.cwd);
    if (child.pid === undefined) await done;
    const stream = new ReadStream(terminal);
    return {
      pid: child.pid ?? 0,
      done,
      stream,
      resize(cols, rows) {
        // A closed terminal's descriptor may be another one's by now.
        if (!stream.destroyed) resize(terminal, cols, rows);
      },
    };
  } catch (error) {
    closeSync(terminal);
    throw error;
  } finally {
    if (programSide !== undefined) closeSync(programSide);
  }
}

function bindTerminalCalls(platform: NodeJS.Platform): TerminalCalls {
  const request = SET_WINDOW_SIZE[platform];
  if (request === undefined) throw new Error(`subprocess-local: terminals are unsupported on platform ${platform}`);
  const koffi = loadKoffi();
  const library = koffi.load(null);
  const size = koffi.struct({ rows: "uint16", cols: "uint16", width: "uint16", height: "uint16" });
  const ioctl = library.func("int ioctl(int file, unsigned long request, ...)");
  return {
    grantpt: library.func("int grantpt(int terminal)") as TerminalCalls["grantpt"],
    unlockpt: library.func("int unlockpt(int terminal)") as TerminalCalls["unlockpt"],
    ptsname: library.func("const char *ptsname(int terminal)") as TerminalCalls["ptsname"],
    resize(terminal, cols, rows) {
      ioctl(terminal, request, koffi.pointer(size), { rows, cols, width: 0, height: 0 });
    },
  };
}
