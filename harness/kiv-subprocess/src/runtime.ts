import { type Context, Service } from "@quorvane-ai/trellon";
import type { ManagedProcess } from "./process.ts";
import type { SubprocessSpec } from "./spec.ts";
import type { TerminalEnvironment, TerminalHandle, TerminalSpec } from "./terminal.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    subprocess: SubprocessRuntime;
  }
}

/** Starts programs. What it starts ends with the service at the latest. */
export abstract class SubprocessRuntime extends Service {
  constructor(ctx: Context) {
    super(ctx, "subprocess");
  }

  /** Returns without waiting for the process. Throws only for a spec that describes no process. */
  abstract spawn(spec: SubprocessSpec): ManagedProcess;
  abstract spawnTerminal(spec: TerminalSpec): Promise<TerminalHandle>;
  /**
   * The absolute path of a program, given so or by its bare name. Fails with `SubprocessExecutableNotFoundError` when
   * there is none.
   */
  abstract resolveExecutable(
    command: string,
    env?: Readonly<Record<string, string | undefined>>,
    signal?: AbortSignal,
  ): Promise<string>;
  /** What a caller needs to know to choose a shell. */
  abstract terminalEnvironment(signal?: AbortSignal): Promise<TerminalEnvironment>;
}
