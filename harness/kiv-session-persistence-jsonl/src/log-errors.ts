/*
 * Builds the errors for logs and directories that the store can't use, and recognises system
 * errors by their code. The builders return an error and leave the throwing to their callers.
 * Layout errors carry a code to branch on, while those for corrupt or unsupported logs name the
 * raw log in their message.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";
import {
  SessionFormatUnsupportedError,
  sessionFormatVersionRefusal,
  type SessionId,
  SessionPersistenceCorruptionError,
  type StoredLogLocation,
} from "@quorvane-ai/kiv-session";

/** The directory tree holds something that the store can't work beside. */
export class SessionLayoutError extends HarnessError {
  /**
   * `declare` only narrows the type. A real field here could be set to undefined after the base
   * constructor has run.
   */
  declare readonly code: "SESSION_LAYOUT_RETIRED" | "SESSION_COMPRESSION_MISMATCH" | "SESSION_DUPLICATE";
}

export function retiredLayout(path: string): SessionLayoutError {
  return new SessionLayoutError(
    `"${path}" is a session log in a layout that is no longer read; move it out of the session directory`,
    "SESSION_LAYOUT_RETIRED",
  );
}

export function compressionMismatch(path: string, configured: string): SessionLayoutError {
  return new SessionLayoutError(
    `"${path}" isn't stored with compression "${configured}"; configure the compression it has, or another root`,
    "SESSION_COMPRESSION_MISMATCH",
  );
}

export function duplicateSession(id: SessionId): SessionLayoutError {
  return new SessionLayoutError(
    `duplicate JSONL session id "${id}" appears in multiple project directories`,
    "SESSION_DUPLICATE",
  );
}

/** Something else lies where the directory of a session would. */
export function parentIsNoDirectory(parent: string, cause: unknown): Error {
  const error = new Error(`ENOTDIR: parent path exists but is not a directory: ${parent}`, { cause });
  // With the system's code on it, the new error still passes `isErrno(error, "ENOTDIR")`, and the
  // original stays reachable as its cause.
  return Object.assign(error, { code: "ENOTDIR" });
}

export function locationOf(path: string): StoredLogLocation {
  return { kind: "jsonl", path };
}

export function corruptLog(fault: string, path: string, cause?: unknown): SessionPersistenceCorruptionError {
  return new SessionPersistenceCorruptionError(`corrupt session log: ${fault} (raw log: ${path})`, { cause });
}

/** Nobody has written the first line, or not to its end. */
export function headerlessLog(path: string): SessionPersistenceCorruptionError {
  return new SessionPersistenceCorruptionError(`empty or header-less session log (raw log: ${path})`);
}

export function unsupportedVersion(id: SessionId, version: number, path: string): SessionFormatUnsupportedError {
  const refusal = sessionFormatVersionRefusal(id, version);
  // The path is given twice: in the text for people, and as a location that code can use without
  // parsing the message.
  return new SessionFormatUnsupportedError(`${refusal} (raw log: ${path})`, locationOf(path));
}

export function isErrno(error: unknown, ...codes: readonly string[]): boolean {
  // Anything can be thrown, so the value is tested before its code is read. An error without a
  // code becomes the string "undefined", which matches none of the codes asked for here.
  return Error.isError(error) && codes.includes(String((error as NodeJS.ErrnoException).code));
}
