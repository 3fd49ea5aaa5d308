import { readFileSync } from "node:fs";
import { numberOf, recordOf, textOf } from "@plenvaro/contracts/lenient";
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";
import { isVersionDir } from "./layout.ts";

// The server writes the first two, the supervisor the third. They may be two processes, or of two releases, so a file
// that doesn't read as expected counts as absent.

/** Which version is live. */
export interface CurrentFile {
  version: string;
  /** What a rollback goes to. */
  previous?: string;
  installed_at: string;
}

/** What the server wants. */
export interface ControlFile {
  desired: "run" | "stop";
  /** Raising it asks for a restart. */
  restart_seq: number;
  updated_at: string;
}

const SUPERVISOR_STATES = ["starting", "running", "backoff", "failed", "stopped"] as const;
export type SupervisorState = (typeof SUPERVISOR_STATES)[number];

/** What the supervisor reports. */
export interface SupervisorFile {
  state: SupervisorState;
  port: number;
  /** Starts since the last one that held. */
  attempts: number;
  updated_at: string;
  version?: string;
  /** While there is a host process. */
  pid?: number;
  started_at?: string;
  last_exit?: { code: number | null; signal: string | null; at: string };
  retry_in_ms?: number;
  last_error?: string;
}

const LONGEST_ERROR = 300;

export function parseCurrentFile(raw: unknown): CurrentFile | undefined {
  const { version, previous, installed_at } = recordOf(raw);
  if (typeof version !== "string" || !isVersionDir(version)) return undefined;
  const hasPrevious = typeof previous === "string" && isVersionDir(previous) && previous !== version;
  return { version, ...(hasPrevious && { previous }), installed_at: textOf(installed_at) };
}

export function parseControlFile(raw: unknown): ControlFile | undefined {
  const { desired, restart_seq, updated_at } = recordOf(raw);
  if (desired !== "run" && desired !== "stop") return undefined;
  return { desired, restart_seq: isCount(restart_seq) ? restart_seq : 0, updated_at: textOf(updated_at) };
}

export function parseSupervisorFile(raw: unknown): SupervisorFile | undefined {
  const record = recordOf(raw);
  const state = SUPERVISOR_STATES.find((known) => known === record.state);
  const port = numberOf(record.port);
  if (!state || port === undefined) return undefined;
  const { version, started_at, last_error, last_exit } = record;
  const pid = numberOf(record.pid);
  const retry_in_ms = numberOf(record.retry_in_ms);
  return {
    state,
    port,
    attempts: numberOf(record.attempts) ?? 0,
    updated_at: textOf(record.updated_at),
    ...(typeof version === "string" && { version }),
    ...(pid !== undefined && { pid }),
    ...(typeof started_at === "string" && { started_at }),
    ...(isRecord(last_exit) && { last_exit: exitOf(last_exit) }),
    ...(retry_in_ms !== undefined && { retry_in_ms }),
    ...(typeof last_error === "string" && { last_error: last_error.slice(0, LONGEST_ERROR) }),
  };
}

export function readRuntimeFile<Value>(path: string, parse: (raw: unknown) => Value | undefined): Value | undefined {
  try {
    return parse(JSON.parse(readFileSync(path, "utf8")));
  } catch {
    return undefined;
  }
}

function exitOf({ code, signal, at }: Record<string, unknown>): NonNullable<SupervisorFile["last_exit"]> {
  return { code: numberOf(code) ?? null, signal: textOf(signal) || null, at: textOf(at) };
}
