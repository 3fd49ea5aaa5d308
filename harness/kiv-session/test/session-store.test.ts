/*
 * Checks the life of sessions in a store: prepared, published to listeners, appended to, flushed,
 * forked and detached. Most tests start a fresh store, register listeners on its root context and
 * record what they hear in an array, so that the order of events can be compared as well as their
 * number. A session must be published before it takes events, and it stops taking them once it is
 * detached or its store is disposed. The tests on forks and seeds also fix which starting events
 * and header fields are accepted, and with which errors others are refused.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout } from "node:timers/promises";
import {
  imageOffloadProjection,
  Session,
  type SessionForkError,
  SessionId,
  SessionSeq,
  SessionPreparation,
} from "@quorvane-ai/kiv-session";
import { createScope } from "@quorvane-ai/kiv-scope";
import { publishNew, startStore } from "./live-session.ts";
import { answer, logOf, seqs, user } from "./messages.ts";

const start = { turn: 1 };

test("a session takes events from the end of its announcement until it leaves", async () => {
  const { root, sessions } = await startStore();
  const heard: string[] = [];
  const early = /cannot append before session\/created completes/;
  const session = sessions.prepare(SessionId("s"));
  assert.throws(() => session.append("turn/start", start), early);
  assert.equal(sessions.get(session.id), undefined);
  // The listener waits before it records anything. That "created" still comes first shows that
  // publish awaits its listeners, and the append inside shows that the session stays closed to
  // events until they are done.
  root.on("session/created", async (live) => {
    assert.throws(() => live.append("turn/start", start), early);
    await setTimeout(5);
    heard.push("created");
  });
  root.on("session/disposed", () => void heard.push("disposed"));
  // Whoever takes the session away while others still hear of it waits for them.
  root.on("session/event", (live) => {
    // Detaching in the middle of an event must not cut off the delivery under way. The store still
    // finds the session here, so "event" is recorded rather than "gone", and "disposed" follows
    // afterwards.
    sessions.detach(live);
    heard.push(sessions.get(live.id) === live ? "event" : "gone");
  });
  await sessions.publish(session);
  assert.equal(sessions.get(session.id), session);
  // A second session under a live id can be prepared but not published. Detaching it must leave
  // the live one in place, so the store has to compare the instance and not just the id.
  const rival = sessions.prepare(session.id);
  await assert.rejects(sessions.publish(rival), /is already live/);
  sessions.detach(rival);
  assert.equal(sessions.get(session.id), session);
  session.append("turn/start", start);
  // Nothing is awaited between the append and this check, so the delivery and the postponed
  // disposal both finish within append.
  assert.deepEqual(heard, ["created", "event", "disposed"]);
  assert.deepEqual([sessions.get(session.id), sessions.list()], [undefined, []]);
  assert.throws(() => session.append("turn/start", start), /cannot append outside a SessionStore/);
  // Detaching again is harmless and announces nothing, which the unchanged count of 3 confirms
  // below. The session can't be published again either; its id would need a new instance.
  sessions.detach(session);
  await assert.rejects(sessions.publish(session), /can be published only once/);
  assert.equal(heard.length, 3);
});

test("a session that somebody can't take in is withdrawn from all", async () => {
  const { root, sessions } = await startStore();
  const heard: string[] = [];
  // The first listener refuses the session, yet the second one still hears of it. It must
  // therefore also hear "disposed", or it would keep state for a session that never became live.
  const stop = root.on("session/created", () => Promise.reject(new Error("no room")));
  root.on("session/created", () => void heard.push("created"));
  root.on("session/disposed", () => void heard.push("disposed"));
  await assert.rejects(publishNew(sessions), /^Error: no room$/);
  assert.deepEqual([heard, sessions.list()], [["created", "disposed"], []]);
  // With the refusing listener gone, the same call succeeds, so the failed attempt has left
  // nothing behind that blocks it.
  await stop();
  await publishNew(sessions);
});

test("the events of an agent's session reach its scope and the unscoped, nobody else", async () => {
  const { root, sessions } = await startStore();
  const heard: string[] = [];
  const [agent, other] = [{ name: "agent" }, { name: "other" }];
  createScope(root, agent).ctx.on("session/event", () => void heard.push("agent"));
  createScope(root, other).ctx.on("session/event", () => void heard.push("other"));
  root.on("session/event", () => void heard.push("root"));
  const ofAgent = sessions.prepare(SessionId("agent's"));
  // The second argument ties the session to the agent. Its events go to listeners in that agent's
  // scope and to unscoped ones, while a session published without an owner reaches just the
  // unscoped ones.
  await sessions.publish(ofAgent, agent);
  const ofNobody = await publishNew(sessions, "nobody's");
  ofAgent.append("turn/start", start);
  assert.deepEqual(heard, ["agent", "root"]);
  ofNobody.append("turn/start", start);
  assert.deepEqual(heard, ["agent", "root", "root"]);
});

test("a flush ends when everybody who stores the session has settled", async () => {
  const { root, sessions } = await startStore();
  const session = await publishNew(sessions);
  // False means that nobody stored the session, here because nobody listens.
  assert.equal(await sessions.flush(session), false);
  let settled = 0;
  const fail = async (message: string, delay: number) => {
    await setTimeout(delay);
    settled += 1;
    throw new Error(message);
  };
  // The quick listener fails first, but the error reported is that of the slow one, which was
  // registered first. Were the flush to end at the earliest failure, the message would be "quick"
  // and settled would be 1.
  const stops = [root.on("session/flush", () => fail("slow", 50)), root.on("session/flush", () => fail("quick", 0))];
  await assert.rejects(sessions.flush(session), /^Error: slow$/);
  assert.equal(settled, 2);
  await Promise.all(stops.map((stop) => stop()));
  root.on("session/flush", () => false);
  assert.equal(await sessions.flush(session), false, "a listener that doesn't store this session counts for nothing");
  // Returning nothing counts as having stored the session; returning false, as above, is the way
  // to say that it isn't this listener's business.
  root.on("session/flush", () => {});
  assert.equal(await sessions.flush(session), true);
  sessions.detach(session);
  await assert.rejects(sessions.flush(session), /is not live in this store/);
});

test("a fork begins with what its source held, and knows where it came from", async () => {
  const { sessions } = await startStore();
  const source = sessions.prepare(SessionId("source"), {
    meta: { cwd: "/work", origin: "subagent", delegationDepth: 2, agentPreset: undefined, isSeeded: undefined },
  });
  await sessions.publish(source);
  // Forking a session without events adds no mark either, so the fork starts at seq 0 and is not
  // seeded, though it still names its parent.
  const empty = sessions.fork(source);
  assert.deepEqual([empty.seq, empty.header.isSeeded, empty.header.parentSession], [0, false, source.id]);

  source.append("turn/start", start);
  source.append([user("a")]);
  source.append("turn/end", { turn: 1, reason: { kind: "completed" } });
  const fork = sessions.fork(source.id);
  const { id, createdAt, ...rest } = fork.header;
  // The working directory passes to the fork, but origin and delegationDepth don't: they describe
  // how the source came about.
  assert.deepEqual(rest, { version: 4, isSeeded: true, cwd: "/work", parentSession: source.id });
  assert.ok(id !== source.id && createdAt > 0);
  // Three inherited events and the mark at seq 3 make 4 the next seq. The turn was already closed,
  // so no closers are added.
  assert.deepEqual([fork.seq, fork.inheritedEventCount, fork.eventAt(1)], [4, 3, source.eventAt(1)]);
  await sessions.publish(fork);
  // The mark separates inherited events from own ones, so a second one appended later is refused.
  assert.throws(() => fork.append("session/end-seed", { inherited: true }), /would move the end/);
  const secondFork = sessions.fork(fork);
  // The first fork's mark is inherited like its other events: 4 inherited events and one new mark
  // make 5.
  assert.deepEqual([secondFork.seq, secondFork.inheritedEventCount], [5, 4]);

  const cases: [() => unknown, SessionForkError["code"], string][] = [
    [
      () => sessions.fork(source, 3),
      "INVALID_BOUNDARY",
      'fork boundary 3 does not exist in session "source" (last seq: 2)',
    ],
    [
      () => sessions.fork(source, -1),
      "INVALID_BOUNDARY",
      'fork boundary for session "source" must be a non-negative safe integer, got -1',
    ],
    [
      () => sessions.fork(source, 1.5),
      "INVALID_BOUNDARY",
      'fork boundary for session "source" must be a non-negative safe integer, got 1.5',
    ],
    [() => sessions.fork(SessionId("x")), "SESSION_NOT_FOUND", 'session "x" not found'],
    [
      () => sessions.fork(sessions.prepare(source.id)),
      "SESSION_NOT_LIVE",
      'session "source" is not the live store instance',
    ],
  ];
  for (const [attempt, code, message] of cases) assert.throws(attempt, { name: "SessionForkError", code, message });
});

test("what a session begins with is checked, copied and replayed", async () => {
  const { sessions } = await startStore();
  const id = SessionId("s");
  const header = { version: 4, id, createdAt: 5, isSeeded: false };
  const log = logOf(user("a"), answer("b"));
  const session = sessions.prepare(id, { header, events: log });
  assert.deepEqual([session.header.createdAt, session.seq, session.surface.nodes], [5, 2, seqs(0, 1)]);
  // The session freezes its own copy and leaves the caller's event untouched, so later changes to
  // that object can't reach the log.
  assert.ok(!Object.isFrozen(log[0]) && Object.isFrozen(session.eventAt(0)));

  const [first] = log;
  const envelope = /^Error: seed event at index 0 has an invalid event envelope$/;
  // The envelope is strict about keys that are present: an ignorable of false or a surfaceOp of
  // undefined is refused, where leaving the key out could be fine. A Date is refused because it
  // isn't plain JSON data.
  const cases: [unknown, RegExp][] = [
    [{ ...first, further: 1 }, envelope],
    [{ ...first, time: 0.5 }, envelope],
    [{ ...first, ignorable: false }, envelope],
    [{ ...first, data: { at: new Date() } }, envelope],
    [null, envelope],
    [{ type: "x/y", seq: 0, time: 0, data: {} }, /index 0 is of the unknown type "x\/y"/],
    [{ ...first, seq: 1 }, /index 0 carries seq 1/],
    [
      { type: "assistant/message", seq: 0, time: 0, data: {} },
      /seed assistant\/message at index 0 has invalid settlement fields/,
    ],
    [{ ...first, surfaceOp: undefined }, envelope],
  ];
  for (const [event, message] of cases) assert.throws(() => sessions.prepare(id, { events: [event] }), message);
  // A seeded header and an inherited count must agree with the events themselves, and this log
  // contains no mark.
  assert.throws(() => sessions.prepare(id, { events: log, meta: { isSeeded: true } }), /has no session\/end-seed/);
  assert.throws(() => sessions.prepare(id, { events: log, inheritedEventCount: 1 }), /inherits 0 events, not 1/);
});

test("a message projection has one owner, and its messages go with it", async () => {
  const { root, sessions } = await startStore();
  const session = await publishNew(sessions);
  session.append([user("a", 2)]);
  // Image indexes count images and not content blocks. Index 1 is the second image, which is the
  // third block after the text, hence the flags false, undefined, true further down.
  const target = { seq: SessionSeq(0), imageIndexes: [1] };
  const offload = { type: "image/offload", data: { targets: [target] } } as const;
  const flags = (of: Session) => of.messages()[0]?.content.map((block) => block.type === "image" && block.offloaded);

  const owner = root.plugin({
    name: "owner",
    inject: ["sessions"],
    // Registering through the plugin's own context ties the projection to the plugin's life, so
    // that disposing the plugin withdraws it.
    apply: (ctx) => void ctx.sessions.registerMessageProjection(imageOffloadProjection),
  });
  await owner;
  assert.throws(
    () => sessions.registerMessageProjection(imageOffloadProjection),
    /"image\/offload" is already registered/,
  );
  session.append([offload]);
  assert.deepEqual(flags(session), [false, undefined, true]);
  assert.equal(session.surface.contentGeneration, 1);
  // The second batch puts a valid message first, to show that the offload is checked against the
  // state even when it isn't the first event of its batch.
  for (const batch of [[offload], [user("b"), offload]]) {
    assert.throws(() => session.append(batch), /image index 1 is already offloaded/);
  }
  // Without its projection the session refuses to give messages, rather than showing the offloaded
  // image as if it were still there.
  await owner.dispose();
  assert.throws(() => session.messages(), /"image\/offload" is gone/);

  // Opened before its plugin is there, a log must already say what it said.
  const later = (await startStore()).sessions;
  assert.deepEqual(flags(later.prepare(session.id, { events: session.snapshotEvents() })), [false, undefined, true]);
});

test("a preparation gives back what it held, once", () => {
  let released = 0;
  const session = Session.create(SessionId("s"), [], { version: 4, id: SessionId("s"), createdAt: 0, isSeeded: false });
  // The block makes the using declaration dispose a second time before the count is checked; the
  // explicit call inside was the first.
  {
    using preparation = SessionPreparation.create(session, { release: () => void (released += 1) });
    preparation[Symbol.dispose]();
  }
  assert.equal(released, 1);
});

test("sessions leave with their store, and remote callers reach them by id while it is there", async () => {
  const { root, sessions } = await startStore();
  const lookups = new Map<string, { resolve(id: string): unknown }>();
  const register = (name: string, lookup: { resolve(id: string): unknown }) => {
    lookups.set(name, lookup);
    return () => lookups.delete(name);
  };
  root.provide("rendix", { lookups: { register } });
  // The lookup is registered some time after the service is provided, so the test polls for it. If
  // it never came, this loop would not end.
  while (lookups.size === 0) await setTimeout(1);
  const session = await publishNew(sessions);
  assert.equal(lookups.get("session")?.resolve("s"), session);
  await root.fiber.dispose();
  assert.throws(() => session.append("turn/start", start), /cannot append outside a SessionStore/);
  // The map is emptied by the function that register returned, so the store must have called it on
  // disposal.
  assert.equal(lookups.size, 0);
});
