import type { SessionHeader, StoredSessionSnapshot } from "@quorvane-ai/kiv-session";
import { SessionQueryError } from "./query-error.ts";

/** One session of all that there are, live or stored. */
export interface SessionRecord {
  readonly header: SessionHeader;
  readonly live: boolean;
  readonly persisted: boolean;
  /** "migration-required" for a log in an older format. */
  readonly formatStatus?: StoredSessionSnapshot["formatStatus"];
}

/** The newest first; those of one moment in the order of their ids. */
export function compareNewestFirst({ header: a }: SessionRecord, { header: b }: SessionRecord): number {
  return b.createdAt - a.createdAt || (a.id < b.id ? -1 : 1);
}

/** Fails if a live session and a stored one of the same id can't be one session. */
export function assertSessionHeadersCompatible(one: SessionHeader, other: SessionHeader): void {
  const isSame =
    one.id === other.id &&
    one.createdAt === other.createdAt &&
    one.cwd === other.cwd &&
    one.parentSession === other.parentSession &&
    one.isSeeded === other.isSeeded &&
    (one.delegationDepth ?? 0) === (other.delegationDepth ?? 0);
  if (isSame) return;
  const message = `session source headers conflict for session "${one.id}"`;
  throw new SessionQueryError(message, "SESSION_QUERY_SOURCE_CONFLICT");
}
