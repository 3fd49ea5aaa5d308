import type { SessionId } from "@quorvane-ai/kiv-brand";
import { HarnessError } from "@quorvane-ai/kiv-error";

/** Where a backend keeps a log, such as `{ kind: "jsonl", path }`. */
export interface StoredLogLocation {
  readonly kind: string;
  readonly [member: string]: unknown;
}

abstract class SessionPersistenceError extends HarnessError {
  readonly sessionId: SessionId;

  constructor(sessionId: SessionId, message: string, code: string) {
    super(message, code);
    this.sessionId = sessionId;
  }
}

export class SessionPersistenceNotFoundError extends SessionPersistenceError {
  /** Where the store keeps its sessions, if it can say so. */
  readonly searchedIn: string | undefined;

  constructor(sessionId: SessionId, searchedIn?: string) {
    super(sessionId, `session "${sessionId}" not found`, "SESSION_NOT_FOUND");
    this.searchedIn = searchedIn;
  }
}

export class SessionAlreadyExistsError extends SessionPersistenceError {
  constructor(sessionId: SessionId) {
    super(sessionId, `session "${sessionId}" already exists`, "SESSION_ALREADY_EXISTS");
  }
}

export class SessionAlreadyOwnedError extends SessionPersistenceError {
  constructor(sessionId: SessionId) {
    super(sessionId, `session "${sessionId}" is already owned by an active write handle`, "SESSION_ALREADY_OWNED");
  }
}

export class SessionReadOnlyError extends SessionPersistenceError {
  constructor(sessionId: SessionId, operation: string) {
    super(sessionId, `session "${sessionId}": ${operation} is not available on a read handle`, "SESSION_READ_ONLY");
  }
}

export class SessionOwnershipLostError extends SessionPersistenceError {
  constructor(sessionId: SessionId) {
    super(
      sessionId,
      `session "${sessionId}": write ownership was lost; close this handle and reopen`,
      "SESSION_OWNERSHIP_LOST",
    );
  }
}

export class SessionHandleClosedError extends SessionPersistenceError {
  constructor(sessionId: SessionId, operation: string) {
    super(sessionId, `session "${sessionId}": ${operation} on a closed handle`, "SESSION_HANDLE_CLOSED");
  }
}

/** A stored log that can't be what was written. The cause says where it breaks off. */
export class SessionPersistenceCorruptionError extends HarnessError {
  constructor(message: string, options?: ErrorOptions) {
    super(message, "SESSION_CORRUPT", options);
  }
}

/** A sound log that this harness can't interpret. It is left as it is, for one that can. */
export class SessionFormatUnsupportedError extends HarnessError {
  readonly location?: StoredLogLocation;

  constructor(message: string, location?: StoredLogLocation) {
    super(message, "SESSION_FORMAT_UNSUPPORTED");
    if (location !== undefined) this.location = location;
  }
}
