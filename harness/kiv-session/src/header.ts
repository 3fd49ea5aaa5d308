import { win32 } from "node:path";
import type { SessionId } from "@quorvane-ai/kiv-brand";
import { isCount, isJsonObject, isPlainJsonRecord, snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import { SESSION_FORMAT_VERSION } from "./version.ts";

/** What a session is. It never changes. */
export interface SessionHeader {
  /** The format version that the header was written for. */
  readonly version: number;
  readonly id: SessionId;
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
  /** The working directory, as an absolute path. */
  readonly cwd?: string;
  /** The session that this one was forked or spawned from. */
  readonly parentSession?: SessionId;
  /** The log begins with events of another session. */
  readonly isSeeded: boolean;
  readonly origin?: "subagent";
  /** How many delegations lie above the session. Absent counts as 0. */
  readonly delegationDepth?: number;
  readonly agentPreset?: string;
}

/** What the creator of a session decides; the rest of the header follows. */
export type SessionMeta = Partial<Omit<SessionHeader, "version" | "id" | "createdAt">>;

type HeaderRule = readonly [holds: (value: unknown) => boolean, demand: string];

const isText = (value: unknown): boolean => typeof value === "string";
const optional =
  (holds: (value: unknown) => boolean) =>
  (value: unknown): boolean =>
    value === undefined || holds(value);

// Windows calls every path absolute that other systems do, so a log may move between machines.
const isAbsolutePath = (value: unknown): boolean => typeof value === "string" && win32.isAbsolute(value);

/** In the order in which the members are written. */
const HEADER_RULES: Readonly<Record<keyof SessionHeader, HeaderRule>> = {
  version: [isCount, "must be a non-negative safe integer"],
  id: [isText, "must be a string"],
  createdAt: [isCount, "must be a non-negative safe integer"],
  cwd: [optional(isAbsolutePath), "must be an absolute path"],
  parentSession: [optional(isText), "must be a string"],
  isSeeded: [(value) => typeof value === "boolean", "must be a boolean"],
  origin: [optional((value) => value === "subagent"), 'must be "subagent"'],
  delegationDepth: [optional(isCount), "must be a non-negative safe integer"],
  agentPreset: [optional(isText), "must be a string"],
};

/** The header of a session: that of a new one unless a source is given. */
export function snapshotSessionHeader(id: SessionId, source?: SessionHeader): SessionHeader {
  const header = source ?? { version: SESSION_FORMAT_VERSION, id, createdAt: Date.now(), isSeeded: false };
  const snapshot: unknown = snapshotJsonValue(header);
  if (snapshot === undefined) throw new Error("session header is not losslessly JSON-serializable");
  return checkedHeader(id, snapshot);
}

/** The header of a session that was read back from somewhere. */
export function validateRestoredSessionHeader(id: SessionId, header: unknown): SessionHeader {
  if (typeof header === "object" && header !== null && !isPlainJsonRecord(header)) {
    throw new Error("session header is not a plain JSON record");
  }
  return checkedHeader(id, header);
}

function checkedHeader(id: SessionId, given: unknown): SessionHeader {
  if (!isJsonObject(given)) {
    throw new Error("session header must be a JSON object");
  }
  const header: Record<string, unknown> = {};
  for (const [name, [holds, demand]] of Object.entries(HEADER_RULES)) {
    const member = given[name];
    if (!holds(member)) throw new Error(`session header ${name} ${demand}`);
    if (member !== undefined) header[name] = member;
  }
  if (header.id !== id) throw new Error(`session header id "${String(header.id)}" does not match session "${id}"`);
  return Object.freeze(header) as unknown as SessionHeader;
}
