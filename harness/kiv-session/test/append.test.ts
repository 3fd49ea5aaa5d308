/*
 * Tests what a session guarantees when events are appended, on a live session in a fresh store for
 * each test. They cover refusal before any change, listeners during publication, ownership of the
 * data, input that can't be stored, batches, plugin records and the latest request route. Many
 * compare the seq, the surface or the listeners' calls after a refused append with what was there
 * before, because a refusal must leave no trace.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { appendPluginRecord, pluginRecordOf, type SessionEventType } from "@quorvane-ai/kiv-session";
import { publishNew, startStore } from "./live-session.ts";
import { replacing, system, user, userMessage } from "./messages.ts";

const turn = (number: number) => ({ turn: number });

// A listener that throws during the dispatch stops the append, whether the event comes alone or in
// a batch. The same rewrite goes through once the listener is gone, which shows that the refusal
// came from the listener and not from the event.
test("whoever watches dispatches can refuse an event before anything has changed", async () => {
  const { root, sessions } = await startStore();
  const session = await publishNew(sessions);
  session.append([user("a")]);
  // The nodes are copied because the surface hands out its live list. Without the copy, the
  // earlier state would change along with the session and the comparison would prove nothing.
  const state = () => [
    session.seq,
    [...session.surface.nodes],
    session.surface.replaceGeneration,
    session.surface.contentGeneration,
  ];
  const before = state();
  const stop = root.on("internal/dispatch", (_mode, name) => {
    if (name === "session/event") throw new Error("not now");
  });
  // Replaces node 0, the whole range from 0 to 0, and names event 0 as its source.
  const rewrite = replacing(user("b"), 0, 0, 0);
  assert.throws(() => session.append([rewrite]), /not now/);
  assert.throws(() => session.append([system("x"), rewrite]), /not now/);
  assert.deepEqual(state(), before);
  await stop();
  session.append([rewrite]);
  // The next seq is 2, node 1 stands where node 0 was, and the one replacement has raised both
  // generations from 0 to 1.
  assert.deepEqual(state(), [2, [1], 1, 1]);
});

test("listeners can neither append in between nor make an append fail", async () => {
  const { root, sessions, warnings } = await startStore();
  const session = await publishNew(sessions);
  const heard: string[] = [];
  root.on("session/event", (live) => {
    // The assertion catches the error inside the listener, so the outer append goes on and the
    // later listeners still hear the event.
    assert.throws(() => live.append("turn/start", turn(2)), /cannot reenter while another append is being published/);
    heard.push("A");
  });
  root.on("session/event", async () => {
    heard.push("B");
    await setImmediate();
    throw new Error("disk is full");
  });
  root.on("session/event", (_session, event) => void heard.push(`C${event.seq}`));
  assert.equal(session.append("turn/start", turn(1)).seq, 0);
  // The async listener has run up to its first await by the time append returns, so B is already
  // there. Its failure comes later and can't reach the caller.
  assert.deepEqual(heard, ["A", "B", "C0"]);
  // The first wait lets the listener's own setImmediate fire, so that it throws. The second leaves
  // room for the rejection to be logged.
  await setImmediate();
  await setImmediate();
  assert.deepEqual(warnings, ['session "s": session/event listener rejected: disk is full']);
});

test("an event belongs to the log alone", async () => {
  const { sessions } = await startStore();
  const session = await publishNew(sessions);
  const data = { todos: [{ status: "open", content: "a" }] };
  const event = session.append("todo/write", data);
  // Changes the caller's array after the append. The event still holds one item, so it doesn't
  // share that array.
  data.todos.push({ status: "open", content: "b" });
  assert.equal(event.data.todos.length, 1);
  assert.throws(() => (event.data.todos as unknown[]).push("c"), TypeError);
  assert.throws(() => Object.assign(event, { seq: 7 }), TypeError);

  // What runs while the data is read may itself append.
  const nosy = {
    // The getter runs while the outer append reads its data. The inner event takes seq 1 and
    // returns it as the turn, so the outer event gets seq 2 with turn 1. A seq fixed before the
    // data was read would clash here.
    get turn() {
      return session.append("turn/start", turn(1)).seq;
    },
  };
  assert.deepEqual(
    [session.append("turn/start", nosy), session.eventAt(1)].map((item) => [item?.seq, item?.data]),
    [
      [2, turn(1)],
      [1, turn(1)],
    ],
  );
  // Detaches the session in the middle of the read. The append must still notice this afterwards,
  // and the seq stays at 3.
  const leaving = {
    get turn() {
      sessions.detach(session);
      return 1;
    },
  };
  assert.throws(() => session.append("turn/start", leaving), /cannot append outside a SessionStore/);
  assert.equal(session.seq, 3);
});

test("a log takes nothing that would keep it from being opened again", async () => {
  const session = await publishNew((await startStore()).sessions);
  let nested: object = {};
  // Builds 5000 levels, well beyond the limit of 1000 that the error names.
  for (let depth = 0; depth < 5000; depth += 1) nested = { nested };
  // Each case holds an event type, its data and the error expected. The casts in the loop below
  // let through what the types would refuse.
  const cases: [string, unknown, RegExp][] = [
    ["turn/start", { turn: Number.NaN }, /^Error: session event "turn\/start" carries non-JSON-serializable data$/],
    ["turn/start", { turn: 1, when: new Date() }, /carries non-JSON-serializable data/],
    ["turn/start", {}, /has invalid data\.turn/],
    ["feedback/record", nested, /nested more than 1000 levels deep/],
    ["x/y", {}, /is of no known type/],
    ["plugin:p/r", {}, /is of no known type/],
    ["user/message", userMessage("a"), /requires a surfaceOp marker/],
    ["assistant/attempt", { turn: 1, step: 1 }, /has invalid settlement fields/],
    ["request/header", { header: { config: { provider: "p", model: "m" } }, reason: "fallback" }, /data\.reason/],
    [
      "request/header",
      { header: { config: { provider: "p", model: "m" }, adapterDefaults: { maxTokens: true } } },
      /adapterDefaults/,
    ],
  ];
  for (const [type, data, message] of cases) {
    assert.throws(() => session.append(type as SessionEventType, data as never), message);
  }
  // JSON has no form for Infinity, so the surface metadata has to be checked as well as the data.
  const badOp = { surfaceOp: { startSeq: 0, endSeq: Infinity } } as never;
  assert.throws(
    () => session.append("user/message", userMessage("a"), badOp),
    /non-JSON-serializable surface metadata/,
  );
  assert.equal(session.seq, 0);
});

test("a batch gets into the log whole or not at all, and its events may build on each other", async () => {
  const { root, sessions } = await startStore();
  const session = await publishNew(sessions);
  session.append([user("a"), user("b")]);
  const heard: string[] = [];
  root.on("session/event", (_session, event) => void heard.push(`${event.type} ${event.seq}`));
  // The first event would turn [0, 1] into [2], so the second can't find node 1 any more. Its
  // failure takes the valid first event down too, and nobody hears of either.
  assert.throws(
    () => session.append([replacing(user("c"), 0, 1, 0, 1), replacing(user("d"), 1, 1, 1)]),
    /start seq 1 not found/,
  );
  assert.deepEqual([session.seq, session.surface.nodes, heard], [2, [0, 1], []]);
  // Here the second event replaces seq 2, which the first one has only just put on the surface.
  // The batch ends with node 3 alone.
  session.append([replacing(user("c"), 0, 1, 0, 1), replacing(user("d"), 2, 2, 2)]);
  assert.deepEqual([session.surface.nodes, heard], [[3], ["user/message 2", "user/message 3"]]);
  assert.deepEqual(session.append([]), []);
});

test("a plugin keeps records of its own that everybody else skips", async () => {
  const session = await publishNew((await startStore()).sessions);
  // The helper returns the seq rather than the event and marks the event as ignorable. A plain
  // append refuses a plugin type, as the cases above show.
  const seq = appendPluginRecord(session, "plugin:forge-session/binding", { action: "track" });
  const event = session.eventAt(seq);
  assert.equal(event?.ignorable, true);
  assert.deepEqual(event && pluginRecordOf(event), { type: "plugin:forge-session/binding", data: { action: "track" } });
  assert.equal(pluginRecordOf(session.append("turn/start", turn(1))), undefined);
  assert.throws(() => appendPluginRecord(session, "plugin:/x", {}), /must be "plugin:"/);
  assert.throws(() => appendPluginRecord(session, "plugin:a/b", () => 1), /carries non-JSON-serializable data/);
});

test("the session tells the route of its latest requests", async () => {
  const session = await publishNew((await startStore()).sessions);
  assert.deepEqual([session.requestHeader(), session.requestContext()], [undefined, undefined]);
  // Appends two headers, of which the later one must win.
  for (const model of ["a", "b"]) session.append("request/header", { header: { config: { provider: "p", model } } });
  session.append("request/context", { provider: "p", contextWindow: 10 });
  assert.equal(session.requestHeader()?.config.model, "b");
  assert.deepEqual(session.requestContext(), { provider: "p", contextWindow: 10 });
  const all = session.snapshotEvents();
  // The same array comes back as long as nothing is appended.
  assert.equal(session.snapshotEvents(), all);
  session.append("turn/start", turn(1));
  // The old snapshot keeps its 3 events while a new one has 4. The range from 1 to 3 leaves out
  // its end and so gives 2.
  assert.deepEqual([all.length, session.snapshotEvents().length, session.snapshotEvents(1, 3).length], [3, 4, 2]);
});
