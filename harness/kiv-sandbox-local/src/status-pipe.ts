import { SUBPROCESS_STATUS_FD } from "@quorvane-ai/kiv-subprocess";
import type { Rung } from "./rung.ts";

/** How a runner reports that it has started the command, on a pipe that is closed before the command begins. */
export interface StatusProtocol {
  /** The runner's options. */
  readonly options: readonly string[];
  /** Goes in front of the command, inside the sandbox. */
  readonly prefix: readonly string[];
  readonly hasStarted: (status: string) => boolean;
}

const descriptor = String(SUBPROCESS_STATUS_FD);
const saysStarted = (status: string): boolean => status === "started\n";

/** The runner of Windows has none. */
export const STATUS_PROTOCOLS: Partial<Record<Rung, StatusProtocol>> = {
  bwrap: {
    options: ["--json-status-fd", descriptor],
    prefix: [],
    // Bubblewrap reports an exit code only for a command whose exec succeeded.
    hasStarted: (status) => status.includes('"exit-code"'),
  },
  landlock: { options: ["--status", descriptor], prefix: [], hasStarted: saysStarted },
  seatbelt: {
    options: [],
    // sandbox-exec reports nothing itself, so a shell does, as the first program inside.
    prefix: ["/bin/sh", "-c", `echo started >&${descriptor}; exec "$0" "$@" ${descriptor}>&-`],
    hasStarted: saysStarted,
  },
};
