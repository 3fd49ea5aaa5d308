/*
 * Settles at which event a session may be forked, and refuses others with an error whose code
 * callers can tell apart.
 */
import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { isCount } from "@quorvane-ai/kiv-util-values";
import type { Session } from "./session.ts";

export class SessionForkError extends HarnessError {
  /**
   * `declare` only narrows the inherited type. A real field could overwrite the code handed to
   * `super`.
   */
  declare readonly code: "INVALID_BOUNDARY" | "SESSION_NOT_FOUND" | "SESSION_NOT_LIVE";

  constructor(message: string, code: SessionForkError["code"]) {
    super(message, code);
  }
}

/** The last event that a fork keeps: the one asked for, else the source's last. None if the source is empty. */
export function forkBoundary(source: Session, requested: number | undefined): SessionSeq | undefined {
  const boundary = requested ?? source.seq - 1;
  // An empty source gives -1, which is fine only if nobody asked for it: a requested -1 fails
  // below.
  if (requested === undefined && boundary < 0) return undefined;
  if (!isCount(boundary)) {
    throw new SessionForkError(
      `fork boundary for session "${source.id}" must be a non-negative safe integer, got ${String(boundary)}`,
      "INVALID_BOUNDARY",
    );
  }
  // With a `seq` of 3 the log holds 0 to 2, so 2 passes and 3 is refused.
  if (boundary >= source.seq) {
    const last = source.seq === 0 ? "none" : source.seq - 1;
    throw new SessionForkError(
      `fork boundary ${boundary} does not exist in session "${source.id}" (last seq: ${last})`,
      "INVALID_BOUNDARY",
    );
  }
  return boundary as SessionSeq;
}
