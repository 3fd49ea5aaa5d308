/*
 * Defines the one error class of the session query, with a code for each kind of failure, and the
 * helpers that build the common ones. storedSessionFailure sorts the errors of a persistence
 * backend into these codes and keeps the original as the cause.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { SessionId } from "@quorvane-ai/kiv-session";

export type SessionQueryErrorCode =
  | "SESSION_QUERY_INVALID_CONFIG"
  | "SESSION_QUERY_SESSION_NOT_FOUND"
  | "SESSION_QUERY_EVENT_NOT_FOUND"
  | "SESSION_QUERY_SOURCE_CONFLICT"
  | "SESSION_QUERY_PERSISTENCE_FAILED"
  | "SESSION_QUERY_CORRUPT_SESSION"
  | "SESSION_QUERY_INVALID_SURFACE"
  | "SESSION_QUERY_INVALID_FILTER"
  | "SESSION_QUERY_ABORTED";

export class SessionQueryError extends HarnessError {
  /**
   * Only narrows the type. Without "declare" this could become a real field, which would overwrite
   * with undefined what the base constructor has set.
   */
  declare readonly code: SessionQueryErrorCode;

  constructor(message: string, code: SessionQueryErrorCode, options?: ErrorOptions) {
    super(message, code, options);
  }
}

export function sessionNotFound(id: SessionId, options?: ErrorOptions): SessionQueryError {
  return new SessionQueryError(`session "${id}" not found`, "SESSION_QUERY_SESSION_NOT_FOUND", options);
}

export function invalidFilter(message: string): SessionQueryError {
  return new SessionQueryError(`invalid filter: ${message}`, "SESSION_QUERY_INVALID_FILTER");
}

export function corruptSession(id: SessionId, cause: unknown): SessionQueryError {
  const message = `stored session "${id}" is corrupt: ${messageOf(cause)}`;
  return new SessionQueryError(message, "SESSION_QUERY_CORRUPT_SESSION", { cause });
}

/** What a failure of the persistence means to somebody who asked for a session. `attempt` begins the message. */
export function storedSessionFailure(id: SessionId, attempt: string, cause: unknown): SessionQueryError {
  // By name: a backend that was installed on its own has classes of its own.
  const name = Error.isError(cause) ? cause.name : undefined;
  if (name === "SessionPersistenceNotFoundError") return sessionNotFound(id, { cause });
  if (name === "SessionPersistenceCorruptionError") return corruptSession(id, cause);
  // With the attempt "failed to read stored" this reads: failed to read stored session "s1": disk
  // full.
  const message = `${attempt} session "${id}": ${messageOf(cause)}`;
  return new SessionQueryError(message, "SESSION_QUERY_PERSISTENCE_FAILED", { cause });
}

/**
 * Anything can be thrown, so what is not an error is turned into text. An empty message becomes
 * "unknown error", so that no message ends in a bare colon.
 */
export function messageOf(error: unknown): string {
  return (Error.isError(error) ? error.message : String(error)) || "unknown error";
}
