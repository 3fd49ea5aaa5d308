/*
 * Runs the query engine against real stored logs and live sessions. The tests cover the merged
 * list and its filters, conflicts between headers, event windows, traces of events and of
 * families, titles read in bulk, and refused settings. Where a stored log is damaged or cut short,
 * they check what the reader gets, and in one case that the file keeps its content.
 */
import assert from "node:assert/strict";
import { appendFile, readFile } from "node:fs/promises";
import { test } from "node:test";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import {
  sessionPredicate,
  SessionQueryEngine,
  type SessionRecord,
  type SessionResultFilter,
} from "@quorvane-ai/kiv-session-query";
import { Context } from "@quorvane-ai/trellon";
import { said, startCorpus, titled, turnStart } from "./corpus.ts";

const idsOf = (records: readonly SessionRecord[]): string[] => records.map(({ header }) => header.id);

test("live and stored sessions are one list, the newest first", async () => {
  await using corpus = await startCorpus();
  const { ctx, query } = corpus;
  await corpus.store("old", { createdAt: 1 });
  // The twins share the createdAt 1000 and are stored in reverse, so only the order by id can put
  // "twin-a" first.
  await corpus.store("twin-b");
  await corpus.store("twin-a");
  const { end } = await corpus.publish("live", { createdAt: 3000 });
  // Published without a storage handle, so it is live but not persisted. It has no cwd either,
  // which the filter for null finds below.
  const unstored = ctx.sessions.prepare(SessionId("memory"), {
    header: { version: 4, id: SessionId("memory"), createdAt: 2000, isSeeded: false },
  });
  await ctx.sessions.publish(unstored);
  // "live" is in both sources and must still give a single record with both flags set.
  const records = await query.listSessions();
  assert.deepEqual(
    records.map(({ header, live, persisted, formatStatus }) => [header.id, live, persisted, formatStatus]),
    [
      ["live", true, true, "current"],
      ["memory", true, false, "current"],
      ["twin-a", false, true, "current"],
      ["twin-b", false, true, "current"],
      ["old", false, true, "current"],
    ],
  );

  // One matching value is enough within a filter, and an empty list matches nothing. Null stands
  // for a header without that member. Both ends of a time range count: 1000 to 2000 takes in the
  // twins at 1000 and "memory" at 2000. An id that no session has is ignored.
  const filters: [filter: SessionResultFilter, ids: string[]][] = [
    [{ kind: "availability", values: ["live", "persisted"] }, idsOf(records)],
    [{ kind: "availability", values: [] }, []],
    [{ kind: "cwd", values: [null] }, ["memory"]],
    [{ kind: "parent", values: [null] }, idsOf(records)],
    [{ kind: "created-at", from: 1000, to: 2000 }, ["memory", "twin-a", "twin-b"]],
    [{ kind: "id", values: ["old", "none"] }, ["old"]],
  ];
  for (const [filter, ids] of filters) assert.deepEqual(idsOf(await query.filterSessions([filter])), ids);
  // Filters given together must all hold, and the one with no values already rules out every
  // record.
  const all = filters.map(([filter]) => filter);
  assert.deepEqual(await query.filterSessions(all), []);
  // Malformed on purpose, which is why the type is unknown and the call below needs a cast. The
  // string "1" is refused and not converted to a number.
  const refused: [filters: unknown, fault: RegExp][] = [
    [{}, /must be a list/],
    [[{ kind: "created-at", from: 2, to: 1 }], /from must be less than or equal to to/],
    [[{ kind: "created-at", to: "1" }], /to must be finite/],
    [[{ kind: "availability", values: ["gone"] }], /availability/],
    [[{ kind: "colour" }], /colour/],
    [[null], /no session filter/],
  ];
  for (const [given, message] of refused) {
    await assert.rejects(query.filterSessions(given as []), { code: "SESSION_QUERY_INVALID_FILTER", message });
  }
  // The predicate checks its filter by itself too, when no engine has done so before.
  assert.throws(
    () => sessionPredicate({ kind: "created-at", from: 2, to: 1 }),
    /from must be less than or equal to to/,
  );

  // Only storage goes away. Sessions that were merely stored leave the list, and the live ones
  // stay with persisted turned to false.
  await corpus.persistence.dispose();
  assert.deepEqual(
    (await query.listSessions()).map(({ header, persisted }) => [header.id, persisted]),
    [
      ["live", false],
      ["memory", false],
    ],
  );
  await assert.rejects(query.readSession(SessionId("old")), { code: "SESSION_QUERY_SESSION_NOT_FOUND" });
  await end();
});

test("a live session and a stored one of its id must be the same", async () => {
  await using corpus = await startCorpus();
  const { ctx, query } = corpus;
  // The preset differs from that of the live header below, but it is not among the members that
  // must agree. A missing delegationDepth counts as 0.
  const id = await corpus.store("s", { agentPreset: "one" });
  const header = {
    version: 4,
    id,
    createdAt: 1000,
    cwd: "/work",
    isSeeded: false,
    agentPreset: "two",
    delegationDepth: 0,
  };
  const same = ctx.sessions.prepare(id, { header });
  await ctx.sessions.publish(same);
  // Where both sources have the session, the header of the live one is shown.
  assert.deepEqual((await query.listSessions())[0]?.header.agentPreset, "two");
  ctx.sessions.detach(same);
  // The cwd is compared, so this one conflicts, and the whole list fails rather than leaving the
  // session out.
  await ctx.sessions.publish(ctx.sessions.prepare(id, { header: { ...header, cwd: "/elsewhere" } }));
  await assert.rejects(query.listSessions(), {
    code: "SESSION_QUERY_SOURCE_CONFLICT",
    message: 'session source headers conflict for session "s"',
  });
});

test("a stored turn that was interrupted is read as ended, and stays as it is", async () => {
  await using corpus = await startCorpus({ readWindowMax: 2 });
  const { ctx, query } = corpus;
  // The turn is never ended in storage. Its end, at seq 3, exists only in what is read.
  const id = await corpus.store("s", {}, [turnStart, said("one"), said("two")]);
  const path = String((await ctx.sessionPersistence.stat(id))?.location?.path);
  const before = await readFile(path, "utf8");
  const { events, session } = await query.readSession(id);
  assert.deepEqual(
    events.map(({ type }) => type),
    ["turn/start", "user/message", "user/message", "turn/end"],
  );
  assert.equal(session.cwd, "/work");
  // Each side is first cut to readWindowMax, here 2, and then to the log, whose seqs run from 0 to
  // 3. For seq 3 with 9 before, 9 becomes 2 and the window starts at 1. For seq 3 with 3 after, 3
  // becomes 2, and the end at 5 is pulled back to 3.
  const windows: [seq: number, before: number, after: number, seqs: number[]][] = [
    [0, 3, 0, [0]],
    [3, 1, 3, [2, 3]],
    [1, 0, 0, [1]],
    [3, 9, 0, [1, 2, 3]],
  ];
  for (const [seq, around, after, seqs] of windows) {
    const window = await query.readEvent({ sessionId: id, seq, before: around, after });
    assert.deepEqual([window.events.map((event) => event.seq), window.target.seq], [seqs, seq]);
    assert.deepEqual([window.startSeq, window.endSeq], [seqs[0], seqs.at(-1)]);
  }
  for (const side of [{ before: -1 }, { after: Number.NaN }, { before: 0.5 }]) {
    await assert.rejects(query.readEvent({ sessionId: id, seq: 1, ...side }), { code: "SESSION_QUERY_INVALID_FILTER" });
  }
  // Seq 4 is one past the last event. The target must exist, unlike its neighbours, which are
  // simply cut off.
  await assert.rejects(query.readEvent({ sessionId: id, seq: 4 }), {
    code: "SESSION_QUERY_EVENT_NOT_FOUND",
    message: 'session "s" has no event at seq 4',
  });
  // Ending the turn for the reader must not write to the file.
  assert.equal(await readFile(path, "utf8"), before);
});

test("an event is traced to what it came from and what took its place", async () => {
  await using corpus = await startCorpus();
  const { query } = corpus;
  const id = await corpus.store("s", {}, [said("a"), said("b"), said("a2", 0), said("a3", 2)]);
  const surface = await query.readSurface(id);
  // A replacement stands where the replaced event stood: 2 takes the place of 0 and 3 that of 2,
  // so 3 comes before 1. The captured seq is that of the whole log, not of the last event on the
  // surface.
  assert.deepEqual([surface.events.map(({ seq }) => seq), surface.capturedThroughSeq], [[3, 1], 3]);
  const empty = await corpus.store("empty");
  assert.deepEqual((await query.readSurface(empty)).capturedThroughSeq, null);

  const { session: _, ...first } = await query.traceEvent({ sessionId: id, seq: 0 });
  // The replacement chain runs on to the newest event, 2 and then 3, while the derived events are
  // just the direct ones, so 3 is missing there. The time is taken from the answer because it
  // can't be known beforehand.
  assert.deepEqual(first, {
    target: { sessionId: id, seq: 0, type: "user/message", time: first.target.time, surface: "shadowed" },
    replacedBy: 2,
    replacementChain: [2, 3],
    replacedEventSeqs: [],
    sourceEventSeqs: [],
    derivedEventSeqs: [2],
  });
  const last = await query.traceEvent({ sessionId: id, seq: 3 });
  assert.deepEqual([last.target.surface, last.replacedEventSeqs, last.sourceEventSeqs], ["current", [2], [2]]);
  // The key itself must be absent, not merely undefined.
  assert.equal("replacedBy" in last, false);
});

test("a session's family is found, however deep, and even if it bites its tail", async () => {
  await using corpus = await startCorpus();
  const { ctx, query } = corpus;
  const add = async (id: string, parent?: string): Promise<void> => {
    const header = { version: 4, id: SessionId(id), createdAt: 1, isSeeded: false };
    const parentSession = parent === undefined ? {} : { parentSession: SessionId(parent) };
    await ctx.sessions.publish(ctx.sessions.prepare(header.id, { header: { ...header, ...parentSession } }));
  };
  await add("0");
  // A walk that calls itself once for each generation could run out of stack on a chain this long.
  for (let depth = 1; depth <= 3000; depth += 1) await add(String(depth), String(depth - 1));
  await add("orphan", "nobody");
  // Each is the other's parent, and "chicken" is published before its parent exists.
  await add("chicken", "egg");
  await add("egg", "chicken");
  // The nearest ancestor comes first. The line is complete because it ends at "0", which names no
  // parent.
  const { ancestors, complete, descendants } = await query.traceSession(SessionId("2"));
  assert.deepEqual([idsOf(ancestors), complete], [["1", "0"], true]);
  let depth = 2;
  // Counts on from session 2 in a loop: 2998 descendants, one in each generation, bring the depth
  // to 3000.
  for (let nodes = descendants; nodes[0] !== undefined; nodes = nodes[0].descendants) depth += nodes.length;
  assert.equal(depth, 3000);
  const orphan = await query.traceSession(SessionId("orphan"));
  // The parent it names is not in the list, so there is nothing to show and the line is
  // incomplete.
  assert.deepEqual([orphan.ancestors, orphan.complete], [[], false]);
  const egg = await query.traceSession(SessionId("egg"));
  // The walk stops when it comes back to "egg", and reports the line as incomplete.
  assert.deepEqual([idsOf(egg.ancestors), egg.complete, egg.descendants.length], [["chicken"], false, 1]);
});

test("titles are read one by one: a damaged session keeps none from the others", async () => {
  await using corpus = await startCorpus({ persistedReadConcurrency: Number.MAX_SAFE_INTEGER });
  const { ctx, query } = corpus;
  const ids = [
    await corpus.store("titled", {}, [titled("first"), titled("second")]),
    await corpus.store("damaged", {}, [titled("lost")]),
    await corpus.store("untitled"),
    SessionId("absent"),
  ];
  // Adds a line that is not JSON, which makes this one log unreadable.
  await appendFile(String((await ctx.sessionPersistence.stat(SessionId("damaged")))?.location?.path), "?\n");
  const outcomes = await query.readTitleSnapshots(ids);
  // The outcomes keep the order of the ids. The last title of a log wins, and a session without
  // one is still a success, with undefined as its title.
  assert.deepEqual(
    outcomes.map((outcome) =>
      outcome.status === "fulfilled" ? outcome.value.title?.title : (outcome.reason as { code: string }).code,
    ),
    ["second", "SESSION_QUERY_CORRUPT_SESSION", undefined, "SESSION_QUERY_SESSION_NOT_FOUND"],
  );
  const reason = new Error("enough");
  // An abort is no outcome of a single session: the whole call fails, with the caller's own
  // reason.
  await assert.rejects(query.readTitleSnapshots(ids, AbortSignal.abort(reason)), reason);
});

test("no more stored sessions are read at once than is allowed", async (t) => {
  await using corpus = await startCorpus({ persistedReadConcurrency: 2 });
  const ids = await Promise.all(["a", "b", "c", "d"].map((id) => corpus.store(id)));
  // Mocked only after the sessions are stored, so that just the reads below are counted. The real
  // method still runs.
  const open = t.mock.method(JsonlSessionPersistence.prototype, "open");
  const reading = corpus.query.readTitleSnapshots(ids);
  // Nothing is awaited since the call, so this counts the reads that start at once: two of four.
  assert.equal(open.mock.callCount(), 2);
  assert.deepEqual(
    (await reading).map(({ sessionId }) => sessionId),
    ids,
  );
});

test("settings that make no sense are refused at the start", async () => {
  const cases = {
    readWindowMax: "session-query: readWindowMax must be a non-negative integer",
    persistedReadConcurrency: "session-query: persistedReadConcurrency must be a positive safe integer",
    preparedSessionCacheSize: "session-query: preparedSessionCacheSize must be a positive safe integer",
  };
  // Each setting is wrong on its own, in a new context, so the message must name that very key.
  // Zero would not do for all three, since readWindowMax allows it.
  for (const [key, message] of Object.entries(cases)) {
    const ctx = new Context();
    ctx.logger = { debug() {}, info() {}, warn() {}, error() {} };
    await ctx.plugin(SessionStore);
    const starting = ctx.plugin(SessionQueryEngine, { [key]: -1 }).await();
    await assert.rejects(starting, { code: "SESSION_QUERY_INVALID_CONFIG", message });
  }
});
