/*
 * Checks how a log that stops in the middle of a turn gets its ending, both after an interruption
 * and at the boundary of a fork. Logs are built from the drafts below and handed to the closing
 * functions, and the added events are compared by seq, type and data. The closed logs then go
 * through Session.create, which shows that the added events fit behind the old ones.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  buildForkSeed,
  interruptedTurnClosers,
  openTurnClosers,
  Session,
  type SessionEvent,
  type SessionEventDraft,
  SessionId,
  SessionSeq,
  snapshotSessionHeader,
} from "@quorvane-ai/kiv-session";
import { answer, call, logOf, result } from "./messages.ts";

const turnStart: SessionEventDraft = { type: "turn/start", data: { turn: 5 } };
const stepStart: SessionEventDraft = { type: "step/start", data: { turn: 5, step: 2 } };
const turnEnd: SessionEventDraft = { type: "turn/end", data: { turn: 5, reason: { kind: "completed" } } };

const create = (events: SessionEvent[], isSeeded = false) => {
  const id = SessionId("s");
  return Session.create(id, events, { ...snapshotSessionHeader(id), isSeeded });
};

test("an interrupted turn is closed, and the model learns which of its calls may have had an effect", () => {
  // The three calls meet three fates: a has its result, b was started without getting one, and c
  // is named in the answer but has no call event. So a needs nothing, b gets an unknown outcome,
  // and c counts as not started.
  const log = logOf(turnStart, stepStart, answer("", "a", "b", "c"), call("a"), result("a"), call("b"));
  const closers = interruptedTurnClosers(log);
  const summary = closers.map((event) => [
    event.seq,
    event.type,
    event.type === "tool/result"
      ? [event.data.message.id, event.data.error?.code, event.data.message.isError]
      : event.data,
  ]);
  assert.deepEqual(summary, [
    [6, "tool/result", ["interrupted-tool-result-b-6", "TOOL_OUTCOME_UNKNOWN", true]],
    [7, "tool/result", ["interrupted-tool-result-c-7", "TOOL_NOT_STARTED", true]],
    [8, "step/end", { turn: 5, step: 2 }],
    [9, "turn/end", { turn: 5, reason: { kind: "interrupted" } }],
  ]);
  // The closers share one time, though their seqs run on from 6 to 9.
  assert.ok(closers.every(({ time }) => time === 1005));
  const words = closers.slice(0, 2).map((event) => event.type === "tool/result" && event.data.message.content);
  assert.deepEqual(words, [
    [
      {
        type: "text",
        text: "The tool call had started; its outcome is unknown. Check whether it took effect before repeating it.",
      },
    ],
    [
      {
        type: "text",
        text: "The tool call was interrupted before the Harness recorded it as started. Retry it if it is still needed.",
      },
    ],
  ]);
  // Six logged events and four closers make 10 the next seq.
  assert.equal(create([...log, ...closers]).seq, 10);
});

test("a log without an open turn needs no closing", () => {
  assert.deepEqual(openTurnClosers([], { kind: "forked" }), []);
  assert.deepEqual(interruptedTurnClosers(logOf(turnStart, stepStart, answer("", "a"), turnEnd)), []);
});

test("a fork keeps the events up to its boundary, then a mark, then what closes the turn", () => {
  const log = logOf(turnStart, turnEnd, turnStart, stepStart, answer("", "a"), call("a"), result("a"));
  // The event at the boundary is itself kept, so slicing at boundary + 1 leaves just what the fork
  // added.
  const kinds = (boundary: number) => buildForkSeed(log, SessionSeq(boundary)).slice(boundary + 1);
  assert.deepEqual(kinds(1), [{ type: "session/end-seed", seq: 2, time: 1001, data: { inherited: true } }]);
  // Boundary 5 keeps the call of a but cuts off its result at seq 6, so the outcome is unknown.
  // Boundary 4 cuts off the call event too, which makes it a call that was not started.
  const [mark, lost, ...ends] = kinds(5);
  assert.equal(mark?.seq, 6);
  const told = (event?: SessionEvent) =>
    event?.type === "tool/result" && [event.data.message.id, event.data.error?.name];
  assert.deepEqual(told(lost), ["forked-tool-result-a-7", "ToolOutcomeUnknownError"]);
  assert.deepEqual(told(kinds(4)[1]), ["forked-tool-result-a-6", "ToolNotStartedError"]);
  assert.deepEqual(
    ends.map(({ type, seq }) => [type, seq]),
    [
      ["step/end", 8],
      ["turn/end", 9],
    ],
  );
  const fork = create(buildForkSeed(log, SessionSeq(5)), true);
  // Seqs 0 to 5 are inherited; the mark at seq 6 already counts as the fork's own.
  assert.equal(fork.inheritedEventCount, 6);
  assert.deepEqual([fork.isOwnSeq(5), fork.isOwnSeq(6)], [false, true]);
});
