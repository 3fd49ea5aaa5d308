/*
 * Guards the way between stored logs and the harness. Events that are read back are first screened
 * for content that this harness can't interpret, then adopted one by one; the two kinds of failure
 * surface as different errors, unsupported format or corruption. In the other direction, a new
 * session's header is turned into a checked JSON snapshot before a backend stores it.
 */
import type { SessionId } from "@quorvane-ai/kiv-brand";
import { isCount, isJsonObject, snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import { adoptSessionEvent } from "./adopt-event.ts";
import { isReadable } from "./event-members.ts";
import type { SessionEvent } from "./event.ts";
import type { SessionHeader } from "./header.ts";
import {
  SessionFormatUnsupportedError,
  SessionPersistenceCorruptionError,
  type StoredLogLocation,
} from "./persistence-errors.ts";
import type { UncheckedEvent } from "./unchecked-event.ts";
import { SESSION_FORMAT_VERSION } from "./version.ts";

/** Says why a log of another format version isn't opened. */
export function sessionFormatVersionRefusal(id: SessionId, version: number): string {
  const uses = `session "${id}" uses log format v${version}`;
  // Any version that isn't greater gets the "older" text, an equal one too, so this is meant for
  // versions that are known to differ.
  if (version > SESSION_FORMAT_VERSION) {
    return `${uses}, but this harness reads only v${SESSION_FORMAT_VERSION}: the log was written by a newer harness — upgrade the harness to open it`;
  }
  return `${uses}, older than the supported v${SESSION_FORMAT_VERSION}, and this build ships no upgrade path for it`;
}

/** Lets stored events into the harness: the same list, each event checked and frozen. */
export function validateStoredEvents(
  meta: Pick<SessionHeader, "id">,
  events: UncheckedEvent[],
  location?: StoredLogLocation,
): SessionEvent[] {
  // All of them before the first is judged: a log that a newer harness wrote isn't corrupt.
  for (const event of events) assertSupported(meta.id, event, location);
  try {
    // Replaces the entries of the caller's own array. If an event fails, those before it have
    // already been replaced, so the array is not to be used after a throw.
    for (const [place, event] of events.entries()) events[place] = adoptSessionEvent(event);
  } catch (error) {
    // Passes through unchanged, or a log in an unsupported format would be reported as corrupt.
    if (error instanceof SessionFormatUnsupportedError) throw error;
    throw new SessionPersistenceCorruptionError(`stored session "${meta.id}" failed validation: ${String(error)}`, {
      cause: error,
    });
  }
  return events as SessionEvent[];
}

function assertSupported(id: SessionId, event: UncheckedEvent, location: StoredLogLocation | undefined): void {
  const { type, seq, data } = event;
  if (!isReadable(event)) {
    throw new SessionFormatUnsupportedError(
      `session "${id}" contains event type "${type}" (seq ${seq}) unknown to this harness and not marked ignorable; refusing to interpret the log — it was likely written by a newer harness`,
      location,
    );
  }
  // This type is known, so the test above can let it through; only its data shows the retired
  // form.
  if (type === "request/header" && isJsonObject(data) && data.reason === "fallback") {
    throw new SessionFormatUnsupportedError(
      `session "${id}" contains a request/header event (seq ${seq}) with the unsupported legacy reason "fallback"; refusing to interpret the log — it was written by a retired pre-release harness`,
      location,
    );
  }
}

/** The header as a backend stores it for a new session. */
export function materializeCreateHeader(header: SessionHeader): SessionHeader {
  const snapshot: unknown = snapshotJsonValue(header);
  if (snapshot === undefined) throw new TypeError("session metadata must be losslessly JSON-serializable");
  // Checked on the snapshot, since that is the value which gets returned and stored.
  if (!isCount((snapshot as SessionHeader).createdAt)) {
    throw new TypeError("session metadata createdAt must be a non-negative safe integer");
  }
  return snapshot as SessionHeader;
}
