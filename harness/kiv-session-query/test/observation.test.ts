/*
 * Checks how long an observation stays true and how long a prepared session is kept. Most checks
 * compare object identity: the same session object means that it was kept, another one that it was
 * prepared again. The other tests let a session go live during a stored read, and look at the
 * errors of failed observations.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { SessionId } from "@quorvane-ai/kiv-session";
import { said, startCorpus, turnStart } from "./corpus.ts";

const turns = {
  key: "turns",
  stateVersion: 1,
  stateSchema: { parse: Number },
  init: () => 0,
  apply: (count: number, event: { readonly type: string }) => (event.type === "turn/start" ? count + 1 : count),
  wire: { view: (count: number) => count, viewSchema: { parse: Number } },
};

test("an observation of a live session stays at its moment", async () => {
  await using corpus = await startCorpus();
  await corpus.ctx.sessionProjections.register(turns);
  const { session, end } = await corpus.publish("s", {}, [turnStart]);
  using observation = await corpus.query.observeSession(session.id);
  // The log now ends at seq 2, but the observation must keep its cursor 0, its one event and its
  // count of one turn.
  session.append([turnStart, turnStart]);
  using retained = observation.retain();
  assert.deepEqual([observation.source, observation.cursor, observation.events.length], ["live", 0, 1]);
  assert.deepEqual(observation.projections, { asOfSeq: 0, values: { turns: 1 } });
  assert.equal(retained.events, observation.events);
  using bare = await corpus.query.observeSession(session.id, { projectionMode: "none" });
  assert.deepEqual([bare.cursor, bare.projections], [2, undefined]);
  await end();
});

test("stored sessions are prepared once, and kept while somebody looks at them", async () => {
  // With room for one prepared session, preparing "b" pushes "a" out unless an observation holds
  // it.
  await using corpus = await startCorpus({ preparedSessionCacheSize: 1 });
  const { ctx, query } = corpus;
  await ctx.sessionProjections.register(turns);
  const [a, b] = [await corpus.store("a", {}, [turnStart]), await corpus.store("b")];
  // Hands out the session itself, which lets the test compare objects between reads.
  const prepared = (id: SessionId) => query.inspectSession(id, (session) => session);
  const first = await prepared(a);
  assert.equal(await prepared(a), first);
  assert.equal(ctx.sessions.get(a), undefined);
  assert.throws(() => first.append("turn/start", { turn: 2 }), /cannot append/);

  const observation = await query.observeSession(a);
  const retained = observation.retain();
  // One event was stored, yet the cursor is 1: reading adds the end of the open turn.
  assert.deepEqual(
    [observation.source, observation.cursor, observation.projections?.values],
    ["prepared", 1, { turns: 1 }],
  );
  observation[Symbol.dispose]();
  // The second call must not unpin again, since the pin that is left belongs to the retained
  // observation.
  observation[Symbol.dispose]();
  assert.throws(() => observation.retain(), /session observation "a" is disposed/);
  await prepared(b);
  assert.equal(await prepared(a), first);
  retained[Symbol.dispose]();
  // Nothing holds "a" any more, so this read of "b" drops it and the next read makes a new object.
  await prepared(b);
  assert.notEqual(await prepared(a), first);

  const again = await prepared(a);
  const writer = await ctx.sessionPersistence.open(a, "write");
  // The stored log changes behind the kept session, which must then be prepared anew with the
  // added event.
  await writer.append([{ ...again.snapshotEvents()[0], seq: 1 } as never]);
  await writer.close();
  assert.equal((await prepared(a)).seq, 3);

  const remembered = { asOfSeq: 2, values: { turns: 2 } };
  ctx.provide("sessionProjectionCache", { hydratePrepared: () => remembered });
  using cached = await query.observeSession(a);
  assert.equal(cached.projections, remembered);
});

test("a session that is live for a moment leaves nothing in what is kept of the stored one", async () => {
  await using corpus = await startCorpus();
  const { ctx, query } = corpus;
  const id = await corpus.store("s", {}, [said("stored")]);
  const { session: header, events } = await query.readSession(id);
  // Not awaited yet, so that the session goes live while this observation is still under way.
  const observing = query.observeSession(id);
  const live = ctx.sessions.prepare(id, { header, events });
  await ctx.sessions.publish(live);
  live.append([said("never stored")]);
  (await observing)[Symbol.dispose]();
  ctx.sessions.detach(live);
  using observation = await query.observeSession(id);
  assert.deepEqual(observation.events, events);
});

test("what can't be observed says why", async () => {
  await using corpus = await startCorpus();
  const { query } = corpus;
  const id = await corpus.store("s", {}, [said("a")]);
  const signal = AbortSignal.abort();
  await assert.rejects(query.observeSession(id, { signal }), { code: "SESSION_QUERY_ABORTED" });
  await assert.rejects(query.observeSession(SessionId("none")), { code: "SESSION_QUERY_SESSION_NOT_FOUND" });
  // An error of the callback must come through with its own name and message, not as a query
  // error.
  const failure = new Error("the getter's own");
  await assert.rejects(
    query.inspectSession(id, () => {
      throw failure;
    }),
    failure,
  );
});
