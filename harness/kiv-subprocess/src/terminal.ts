import type { Readable } from "node:stream";
import type { ProcessOutcome } from "./process.ts";

/** A shell to start in a terminal of its own. */
export interface TerminalSpec {
  readonly argv: readonly string[];
  readonly cwd: string;
  readonly env?: Readonly<Record<string, string | undefined>>;
  readonly cols: number;
  readonly rows: number;
  /** What the terminal calls itself, such as "xterm-256color". */
  readonly terminalType: string;
  readonly graceMs: number;
  /** Refuses the start; a terminal that has been started ends by `terminate`. */
  readonly signal?: AbortSignal;
}

export type TerminalSignal = "SIGINT" | "SIGTERM" | "SIGKILL" | "SIGTSTP" | "SIGHUP";

export interface ForegroundProcess {
  readonly processGroupId: number;
  /** The group is blocked until somebody types. */
  readonly waitsForInput: boolean;
}

/** "idle" when the shell waits for a command; "unknown" where the platform can't tell. */
export type TerminalActivity = "idle" | "busy" | "unknown";

export interface TerminalHandle {
  readonly pid: number;
  /** The terminal's output, as bytes. Reading it slowly slows the programs down. */
  readonly output: Readable;
  readonly done: Promise<ProcessOutcome>;
  write(data: string | Uint8Array): void;
  resize(cols: number, rows: number): void;
  inspectForeground(): Promise<ForegroundProcess | undefined>;
  inspectActivity(): Promise<TerminalActivity>;
  /** Signals the command in the foreground and answers its process group. */
  signalForeground(signal: TerminalSignal): Promise<number>;
  /** Ends the shell and all that runs in the terminal. After a failure it can be called again. */
  terminate(): Promise<void>;
}

/** What a caller needs to know to choose a shell. */
export interface TerminalEnvironment {
  readonly platform: "posix" | "windows";
  readonly defaultShell?: string;
}
