/*
 * Checks what happens to stored data when it is read back: events are accepted, refused as
 * belonging to another harness, or reported as corrupt, and headers are validated field by field.
 * The distinction matters to callers, since the error class tells an unreadable format from a
 * broken log. Events and headers are built from sound defaults with single members overridden, so
 * that a refusal can be traced to one cause.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  materializeCreateHeader,
  SessionFormatUnsupportedError,
  sessionFormatVersionRefusal,
  type SessionHeader,
  SessionId,
  SessionPersistenceCorruptionError,
  SessionPersistenceNotFoundError,
  snapshotSessionHeader,
  validateRestoredSessionHeader,
  validateStoredEvents,
} from "@quorvane-ai/kiv-session";
import { userMessage } from "./messages.ts";

const id = SessionId("s");
const event = (members: object) => ({ seq: 0, time: 0, data: {}, type: "turn/start", ...members });

test("stored events are told apart: sound, of another harness, or damaged", () => {
  // An unknown type passes when it is marked ignorable, and its members are then not interpreted:
  // a surfaceOp of 7 would be invalid on a known event.
  const foreign = event({ type: "x/y", ignorable: true, surfaceOp: 7 });
  assert.deepEqual(validateStoredEvents({ id }, [foreign]), [foreign]);

  const location = { kind: "jsonl", path: "/log" };
  // This is damaged because a user message needs a surfaceOp marker and has none.
  const damaged = event({ type: "user/message", data: userMessage("a") });
  // Returns the error instead of throwing it, so that its class, location and message can be
  // checked separately. It gives undefined if the events are accepted.
  const refuse = (...events: ReturnType<typeof event>[]) => {
    try {
      validateStoredEvents({ id }, events, location);
    } catch (error) {
      return error;
    }
  };
  // The damaged event comes first, yet the unknown type is what gets reported. A log from another
  // harness must not be called corrupt by rules that may not apply to it.
  const unknown = refuse(damaged, event({ type: "x/y", seq: 1 }));
  assert.ok(unknown instanceof SessionFormatUnsupportedError && unknown.location === location);
  assert.match(
    unknown.message,
    /^session "s" contains event type "x\/y" \(seq 1\) unknown to this harness and not marked/,
  );
  const legacy = refuse(event({ type: "request/header", data: { reason: "fallback" } }));
  assert.ok(legacy instanceof SessionFormatUnsupportedError);
  assert.match(legacy.message, /request\/header event \(seq 0\) with the unsupported legacy reason "fallback"/);
  // The same damaged event on its own is corruption, and the original error is kept as the cause.
  const corrupt = refuse(damaged);
  assert.ok(corrupt instanceof SessionPersistenceCorruptionError && corrupt.cause instanceof Error);
  assert.equal(
    corrupt.message,
    'stored session "s" failed validation: Error: session event "user/message" is surface-eligible and requires a surfaceOp marker',
  );
});

test("the refusal of a format version says which way it lies", () => {
  const newer =
    'session "s" uses log format v5, but this harness reads only v4: the log was written by a newer harness — upgrade the harness to open it';
  const older =
    'session "s" uses log format v-1, older than the supported v4, and this build ships no upgrade path for it';
  assert.deepEqual([sessionFormatVersionRefusal(id, 5), sessionFormatVersionRefusal(id, -1)], [newer, older]);
  const missing = new SessionPersistenceNotFoundError(id);
  assert.deepEqual(
    [missing.name, missing.message, missing.sessionId],
    ["SessionPersistenceNotFoundError", 'session "s" not found', id],
  );
});

test("a header holds what a session is, and nothing that can't be stored", () => {
  const header: SessionHeader = { version: 4, id, createdAt: 5, isSeeded: false };
  assert.deepEqual(snapshotSessionHeader(id, header), header);
  assert.equal(snapshotSessionHeader(id).version, 4);
  const full = {
    ...header,
    cwd: "C:\\work",
    origin: "subagent",
    delegationDepth: 1,
    parentSession: "p",
    agentPreset: "a",
  };
  // The "type" member of the stored record is dropped from the result. A Windows path counts as
  // absolute, whereas the bare "work" below is refused.
  assert.deepEqual(validateRestoredSessionHeader(id, { type: "session", ...full }), full);

  const cases: [object, RegExp][] = [
    [{ id: "other" }, /header id "other" does not match session "s"/],
    [{ createdAt: 1.5 }, /createdAt must be a non-negative safe integer/],
    [{ cwd: "work" }, /cwd must be an absolute path/],
    [{ isSeeded: undefined }, /isSeeded must be a boolean/],
    [{ origin: "fork" }, /origin must be "subagent"/],
    [{ delegationDepth: -1 }, /delegationDepth must be/],
  ];
  for (const [members, message] of cases) {
    assert.throws(() => validateRestoredSessionHeader(id, { ...header, ...members }), message);
  }
  // The fields are all valid here; the prototype alone makes the record unacceptable.
  class Header {}
  assert.throws(
    () => validateRestoredSessionHeader(id, Object.assign(new Header(), header)),
    /not a plain JSON record/,
  );
  // JSON would turn Infinity into null, so the header would not come back as it was.
  assert.throws(
    () => snapshotSessionHeader(id, { ...header, createdAt: Infinity }),
    /not losslessly JSON-serializable/,
  );
  for (const createdAt of [1.5, -1]) {
    assert.throws(
      () => materializeCreateHeader({ ...header, createdAt }),
      /createdAt must be a non-negative safe integer/,
    );
  }
});
