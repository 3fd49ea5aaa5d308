/** Where a program finds its status pipe. */
export const SUBPROCESS_STATUS_FD = 3;

/** One program to start. */
export interface SubprocessSpec {
  /** The program and its arguments. No shell reads them. */
  readonly argv: readonly string[];
  readonly cwd: string;
  /** Laid over the environment that every child gets. An absent value removes the inherited variable. */
  readonly env?: Readonly<Record<string, string | undefined>>;
  readonly stdio: {
    readonly stdin: StandardInput;
    readonly stdout: StandardOutput;
    readonly stderr: StandardOutput;
    /** Opens a stream to the program that goes both ways, beside the standard ones. */
    readonly control?: "pipe";
    /** Opens a pipe on which a wrapper, such as a sandbox runner, reports apart from the output of what it runs. */
    readonly status?: OutputCollection;
  };
  /** How long the process gets between the request to end and the kill, in milliseconds. */
  readonly graceMs: number;
  /** The kill follows the request to end at once, with no grace period. */
  readonly killAtOnce?: boolean;
  /** Ends the process and its descendants as `terminate` does. */
  readonly signal?: AbortSignal;
}

/** "ignore" is an input without content; "pipe" gives the caller the stream. */
export type StandardInput = "ignore" | "pipe" | InputFeed;

/** The whole input, known beforehand. */
export interface InputFeed {
  readonly data: string | Uint8Array;
}

/** "inherit" shares the harness's own stream; "pipe" gives the caller the bytes as they come. */
export type StandardOutput = "inherit" | "pipe" | OutputCollection;

/** Keeps the newest output in memory. */
export interface OutputCollection {
  readonly maxBytes: number;
  /** Output that outgrows the memory also goes to a file, whole, unless it outgrows this limit too. */
  readonly spill?: { readonly maxBytes: number };
}
