import type { Duplex, Readable, Writable } from "node:stream";

/** How a process ended: by itself with an exit code, or by a signal. */
export interface ProcessOutcome {
  readonly exitCode: number | null;
  readonly signal: NodeJS.Signals | null;
}

/** A process with all that it starts. */
export interface ManagedProcess {
  /** Absent when the process failed to start. */
  readonly pid: number | undefined;
  /**
   * The end of the process itself, whatever it leaves running. Its collected output is complete by then. Fails when the
   * process fails to start, or survives its kill.
   */
  readonly done: Promise<ProcessOutcome>;
  /** Only the streams that were asked for with "pipe". */
  readonly stdin?: Writable;
  readonly stdout?: Readable;
  readonly stderr?: Readable;
  readonly control?: Duplex;
  /** Only the outputs that are collected. */
  readonly collected: {
    readonly stdout?: CollectedOutput;
    readonly stderr?: CollectedOutput;
    readonly status?: CollectedOutput;
  };
  /** The end of the process and of all its descendants. Fails when some survive their kill. */
  waitForExit(): Promise<void>;
  /** Begins to end the process and its descendants: SIGTERM, and SIGKILL after the grace period. */
  terminate(): void;
}

export interface CollectedOutput {
  /** What is kept of the output from a byte offset on. It can be read at any time, also while the process runs. */
  readFrom(offset: number): OutputPage;
}

export interface OutputPage {
  readonly text: string;
  /** Where the next read goes on. A character that has arrived in part is left for it. */
  readonly nextOffset: number;
  /** Some of the output after the offset is no longer in memory. */
  readonly lossy: boolean;
  /** A file that holds the whole output so far. */
  readonly spillPath?: string;
}
