import type { Variables } from "@plenvaro/core/command-line";
import { type RunOptions, runTool } from "./running/run-tool.ts";

export type ProbeResult = { ok: true; stdout: string } | { ok: false; stdout: string; missing: boolean };

export type ProbeExec = (
  command: string,
  args: readonly string[],
  options: Pick<RunOptions, "env" | "timeoutMs">,
) => Promise<ProbeResult>;

const MAX_OUTPUT = 1024 * 1024;

/** Asks a tool something, to learn whether it is there. */
export function defaultProbeExec(): ProbeExec {
  return async (command, args, options) => {
    const { end, stdout } = await runTool(command, args, { ...options, maxBytes: MAX_OUTPUT }).catch(() => ({
      // An argument that can't be passed on, or a program that may not be started.
      end: { how: "killed" } as const,
      stdout: "",
    }));
    if (end.how === "exited" && end.code === 0) return { ok: true, stdout };
    return { ok: false, stdout, missing: end.how === "missing" };
  };
}

export interface ToolPresence {
  installed: boolean;
  version?: string;
}

export interface Prober {
  probe(id: string, command: string, args: readonly string[], env: Variables): Promise<ToolPresence>;
  /** The next probe looks again. */
  forget(id: string): void;
}

const TIMEOUT_MS = 30_000;
/** A person may install a tool in their own terminal. */
const LIFETIME_MS = 60_000;

export function createProber(now: () => number, exec: ProbeExec = defaultProbeExec()): Prober {
  const known = new Map<string, { at: number; presence: Promise<ToolPresence> }>();
  return {
    probe(id, command, args, env) {
      const before = known.get(id);
      if (before && now() - before.at < LIFETIME_MS) return before.presence;
      const presence = exec(command, args, { env, timeoutMs: TIMEOUT_MS }).then(({ ok, stdout }) => {
        const version = stdout.split("\n")[0]?.trim();
        return { installed: ok, ...(ok && version && { version }) };
      });
      known.set(id, { at: now(), presence });
      return presence;
    },
    forget: (id) => void known.delete(id),
  };
}
