/*
 * Reads and writes the first line of a v4 log. Reading refuses unknown members first, then a wrong
 * version or type, and leaves the remaining members to validateRestoredSessionHeader before it
 * freezes the result. Writing goes the other way and sets the members out in a fixed order, with
 * the type and version put in here.
 */
import { SessionId } from "@quorvane-ai/kiv-brand";
import { SESSION_FORMAT_VERSION, type SessionHeader, validateRestoredSessionHeader } from "@quorvane-ai/kiv-session";
import { count, jsonObject, SessionFormatError } from "@quorvane-ai/kiv-session-format";

/** The header as the first line of a log holds it, in the order of its members. */
export interface SessionHeaderLine extends SessionHeader {
  readonly type: "session";
  readonly delegationDepth: number;
}

export type RestoredHeader = Omit<SessionHeaderLine, "type">;

/**
 * A member that encodeCurrentHeader learns to write has to be added here too, or decodeHeader
 * refuses the line.
 */
const MEMBERS = new Set([
  "type",
  "version",
  "id",
  "createdAt",
  "cwd",
  "parentSession",
  "isSeeded",
  "origin",
  "delegationDepth",
  "agentPreset",
]);

export function decodeHeader(value: unknown): RestoredHeader {
  const line = jsonObject(value, "format v4 header");
  const unexpected = Object.keys(line).find((name) => !MEMBERS.has(name));
  if (unexpected !== undefined) throw new SessionFormatError(`format v4 header has unexpected member "${unexpected}"`);
  if (line.version !== SESSION_FORMAT_VERSION || line.type !== "session") {
    throw new SessionFormatError("expected format v4 header");
  }
  if (typeof line.id !== "string") throw new SessionFormatError("format v4 header id must be a string");
  // The depth must be on the line: a missing one is refused here, while the encoder fills in 0 for
  // a header without one.
  const delegationDepth = count(line.delegationDepth, "format v4 header delegationDepth");
  try {
    // The checked depth comes after the spread, so it stands whatever the validator returns.
    return Object.freeze({ ...validateRestoredSessionHeader(SessionId(line.id), line), delegationDepth });
  } catch (error) {
    throw new SessionFormatError(`format v4: ${(error as Error).message}`, { cause: error });
  }
}

/** The header line of a log. The length of what the session inherited isn't in it: the events tell. */
export function encodeCurrentHeader(header: SessionHeader, inheritedEventCount?: number): SessionHeaderLine {
  // The count is checked but not written. An unseeded header passes with none or 0 and is refused
  // with 1.
  if (header.isSeeded) {
    if (inheritedEventCount === undefined) {
      throw new SessionFormatError("seeded session header requires an inherited event count");
    }
    count(inheritedEventCount, "inherited event count");
  } else if (inheritedEventCount !== undefined && inheritedEventCount !== 0) {
    throw new SessionFormatError("unseeded session header inherited event count must be 0");
  }
  const { id, createdAt, cwd, parentSession, isSeeded, origin, delegationDepth = 0, agentPreset } = header;
  // Absent members are left out, not written as undefined: spreading false adds no key.
  return {
    type: "session",
    version: SESSION_FORMAT_VERSION,
    id,
    createdAt,
    ...(cwd !== undefined && { cwd }),
    ...(parentSession !== undefined && { parentSession }),
    isSeeded,
    ...(origin !== undefined && { origin }),
    delegationDepth,
    ...(agentPreset !== undefined && { agentPreset }),
  };
}
