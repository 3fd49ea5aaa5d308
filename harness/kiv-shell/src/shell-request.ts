import type { SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";

/** One command for a shell of its own. */
export interface ShellRequest {
  readonly command: string;
  readonly workdir?: string | undefined;
  readonly timeoutMs?: number | undefined;
  /** Whether the command ends when its time is up. Default: "kill". */
  readonly onExpiry?: ExpiryAction | undefined;
  /** How much of the standard output is kept in memory. */
  readonly stdoutMaxBytes?: number | undefined;
  readonly signal?: AbortSignal | undefined;
  /** The whole standard input. */
  readonly stdin?: string | undefined;
  readonly env?: Readonly<Record<string, string>> | undefined;
  /** What the harness tells the command of itself. Wins over `env`. */
  readonly kivEnv?: Readonly<Record<string, string>> | undefined;
  /** What the command may change. Executors that don't confine pay no heed to it. */
  readonly sandboxPolicy?: SandboxPolicy | undefined;
}

/** "continue" is for commands that somebody else watches over, such as background jobs. */
export type ExpiryAction = "kill" | "continue";

/** A request in which nothing is left to defaults. */
export interface ShellSpec extends ShellRequest {
  readonly workdir: string;
  readonly timeoutMs: number;
  readonly onExpiry: ExpiryAction;
  readonly stdoutMaxBytes: number;
}
