/*
 * Sends a session's header and events through JSON text and the format's decoder, then builds a
 * new session from what comes out. It asserts that the events are unchanged, so each caller gets
 * that check too.
 */
import assert from "node:assert/strict";
import {
  currentSessionMessageProjections,
  Session,
  type SessionEvent,
  type SessionHeader,
  validateStoredEvents,
} from "@quorvane-ai/kiv-session";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";

/** Writes a log as lines and reads it back, as a store does. */
export function reopen(header: SessionHeader, events: readonly SessionEvent[], inheritedEventCount = 0): Session {
  const rows = events.map((event) => sessionFormatCatalog.encodeCurrentEvent(event));
  const lines = [sessionFormatCatalog.encodeCurrentHeader(header, inheritedEventCount), ...rows].map((row) =>
    JSON.stringify(row),
  );
  const [headerLine, ...rest] = lines.map((line) => JSON.parse(line) as unknown);
  const restore = sessionFormatCatalog.createRestore(headerLine, { recovery: "strict", validation: "transformed" });
  for (const row of rest) restore.decodeRow(row);
  const artifact = restore.finish();
  // For a seeded header the count is worked out from the rows, so a fork without its closing mark
  // can't get this far.
  assert.equal(artifact.inheritedEventCount, inheritedEventCount);
  const stored = validateStoredEvents(artifact.header, artifact.events);
  assert.deepEqual(stored, events);
  return Session.create(header.id, stored, artifact.header, inheritedEventCount, currentSessionMessageProjections);
}
