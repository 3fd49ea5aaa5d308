/*
 * Tests how v4 lines and rows are decoded, how a header is written back and which messages a row
 * may hold. Decoding goes through the public codec, with the rows fed in order to one decoder and
 * then finished. Most cases change one member of a sound header or row and expect the message for
 * that member.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { KNOWN_SESSION_EVENT_TYPES, validateSessionEventData } from "@quorvane-ai/kiv-session";
import { SessionFormatEventCollector } from "@quorvane-ai/kiv-session-format";
import { assertV4RowAdmission, encodeCurrentHeader, v4Codec } from "@quorvane-ai/kiv-session-format-v4";

const header = { type: "session", version: 4, id: "s", createdAt: 5, isSeeded: false, delegationDepth: 0 };

/**
 * Members override the header, mostly to make it seeded. Since the rows and finish run in one
 * call, an error from either reaches assert.throws.
 */
function decode(rows: unknown[], members: object = {}) {
  const decoder = v4Codec.createDecoder({ ...header, ...members }, "strict");
  const output = new SessionFormatEventCollector();
  for (const row of rows) decoder.decodeRow(row, output);
  return { inherited: decoder.finish(output), events: output.values };
}

const row = (seq: number, members: object = {}) => ({ type: "turn/start", seq, time: 0, data: {}, ...members });
const mark = (seq: number) => row(seq, { type: "session/end-seed", data: { inherited: true } });

test("rows are read in their order, whatever a damaged one claims", () => {
  // The bad row follows row 0, so it is read at index 1. The second case has both a wrong seq, 2
  // ** 52, and a huge range, and must fail on the seq. The third has the right seq, so its range
  // is measured against index 1 and refused.
  const cases: [unknown, RegExp][] = [
    [7, /row 1 must be a JSON object/],
    [row(2 ** 52, { sourceEventSeqs: [[0, 2 ** 51]] }), /row 1 carries seq 4503599627370496/],
    [row(1, { sourceEventSeqs: [[0, 2 ** 51]] }), /row 1: sourceEventSeqs range exceeds its event sequence/],
    [row(1, { further: 1 }), /row 1 has unexpected member "further"/],
    [row(1, { type: 7 }), /type must be a string/],
    [row(1, { time: 0.5 }), /time must be a safe integer/],
    [row(1, { data: undefined }), /has no data/],
    [row(1, { ignorable: false }), /ignorable must be true when present/],
  ];
  for (const [bad, message] of cases) assert.throws(() => decode([row(0), bad]), message);
});

test("what a session inherited ends at the last mark", () => {
  // Marks stand at 1 and 3 and the last one counts: seqs 0 to 2 are inherited, and the mark at 3
  // is the first event past them.
  assert.equal(decode([row(0), mark(1), row(2), mark(3), row(4)], { isSeeded: true }).inherited, 3);
  // In an unseeded session a mark makes nothing inherited.
  assert.equal(decode([row(0), mark(1)]).inherited, 0);
  // A seeded log without a mark doesn't tell where the inherited part ends, so it is refused.
  assert.throws(() => decode([row(0)], { isSeeded: true }), /has no session\/end-seed/);
});

test("a header line holds exactly the members of a header, in order", () => {
  // The decoded header drops the type, as every header line has the same one.
  const { type: _, ...restored } = header;
  assert.deepEqual(v4Codec.decodeHeader(header), restored);
  const cases: [object, RegExp][] = [
    [{ further: 1 }, /unexpected member "further"/],
    [{ version: 3 }, /expected format v4 header/],
    [{ type: "log" }, /expected format v4 header/],
    [{ type: undefined }, /expected format v4 header/],
    [{ delegationDepth: undefined }, /delegationDepth must be/],
    [{ cwd: "work" }, /cwd must be an absolute path/],
  ];
  // A member set to undefined here stays as a key with no value, so it passes the check for
  // unexpected names and fails the check of its value.
  for (const [members, message] of cases) {
    assert.throws(() => v4Codec.decodeHeader({ ...header, ...members }), { name: "SessionFormatError", message });
  }
  // The optional members come in another order than a line has them, so the key order below comes
  // from the encoder and not from the input.
  const full = v4Codec.decodeHeader({ ...header, agentPreset: "a", cwd: "/w", origin: "subagent", parentSession: "p" });
  assert.deepEqual(Object.keys(encodeCurrentHeader(full)), [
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
  // A pattern is matched against the error as a string, which is why this one begins with the name
  // of the error.
  assert.throws(
    () => encodeCurrentHeader(full, 1),
    /^SessionFormatError: unseeded session header inherited event count must be 0$/,
  );
  assert.throws(
    () => encodeCurrentHeader({ ...full, isSeeded: true }),
    /seeded session header requires an inherited event count/,
  );
});

test("a message that a row may not hold can't get into a log either", () => {
  const message = (role: string, content: object[], source: object = { kind: "x" }) => ({
    id: "m",
    role,
    content,
    source,
  });
  // A developer message sits under message in its data, while the user cases below pass the
  // message as the data itself.
  const developer = (...content: object[]) => ({ message: message("developer", content) });
  const image = {
    type: "image",
    attachment: { attachmentId: "a", mediaType: "image/bmp", bytes: 1, width: 1, height: 1 },
  };
  const needs = (role: string) => `format v4 ${role} message requires id, role, content, and a producer-owned source`;
  // Each case gives the type, the data and the whole message of the expected error.
  const cases: [string, object, string][] = [
    ["developer/message", { message: message("developer", [], { kind: "plugin", plugin: "p" }) }, needs("developer")],
    ["developer/message", developer({ type: "text" }), needs("developer")],
    [
      "developer/message",
      developer({ type: "tool-removal", toolName: "" }),
      "format v4 tool-removal requires a nonempty toolName",
    ],
    [
      "developer/message",
      developer({ type: "tool-addition", toolName: "t", tool: {} }),
      "format v4 tool-addition must omit inline tool definitions",
    ],
    [
      "user/message",
      message("user", [{ type: "tool-removal", toolName: "t" }]),
      "format v4 tool-removal requires developer role",
    ],
    ["user/message", message("user", [], { kind: "plugin" }), needs("user")],
    ["user/message", message("user", [{ type: "tool-result", toolCallId: "c", content: [] }]), needs("user")],
    [
      "system/message",
      { turn: 1, step: 1, message: message("system", [image]) },
      "format v4 system image requires a supported mediaType",
    ],
    [
      "tool/result",
      { message: { ...message("tool", [], { kind: "tool", callId: "other" }), toolCallId: "c" } },
      "format v4 tool message must name the call that it answers in its source too",
    ],
  ];
  for (const [type, data, expected] of cases) {
    // The expected message is a string, so it must be equal and not just contained.
    assert.throws(() => assertV4RowAdmission({ type, data }), { name: "SessionFormatError", message: expected });
    // The same data must fail when an event is validated. slice(10) cuts off "format v4 ", so that
    // the rest is looked for anywhere in that error.
    assert.throws(() => validateSessionEventData({ type, seq: 0, data }, "event"), new RegExp(expected.slice(10)));
  }
  // A plugin source that names its plugin is fine for a user message, though the same source is
  // refused above for a developer message.
  assertV4RowAdmission({ type: "user/message", data: message("user", [], { kind: "plugin", plugin: "p" }) });
  const older = new Set([...KNOWN_SESSION_EVENT_TYPES].filter((type) => type !== "developer/message"));
  // The data is 7, which is no message at all, so passing shows that the skipped row isn't looked
  // into.
  assertV4RowAdmission({ type: "developer/message", data: 7, ignorable: true }, older);
});
