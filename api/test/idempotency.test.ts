/*
 * Checks that a request repeated under one Idempotency-Key is answered from a store instead of
 * being run again, and which answers are kept there. The counting handler puts its run number in
 * the answer, which tells a fresh run from a replay, as does the Idempotent-Replay header. The
 * last test drives the store directly, to check lifetimes to the millisecond.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openStore } from "@plenvaro/core";
import { FixedClock } from "@plenvaro/kernel";
import { z } from "zod";
import {
  body,
  IDEMPOTENCY_FILE,
  IDEMPOTENCY_MIGRATIONS,
  ok,
  route,
  SqliteIdempotencyStore,
  type RouteHandler,
} from "../src/index.ts";
import { declare, startGateway } from "./gateway-kit.ts";

const KEY = { "Idempotency-Key": "k1" };

/** Answers with the number of its run. */
function counting(before: (run: number) => unknown = () => {}): RouteHandler {
  let runs = 0;
  return async (context) => {
    // Counted before the body is checked, so a run that ends in a refusal or an error uses up a
    // number too.
    const run = ++runs;
    const { n } = await body(context, z.object({ n: z.number() }));
    await before(run);
    return ok(context, { run, n, token: "sess_issued" }, 201);
  };
}

test("a repeated request gets the first answer, which is stored sealed", async (t) => {
  const { call, owner, member, responses, clock } = await startGateway(t, [
    route(declare("POST /v1/count"), counting()),
    route(declare("POST /v1/open", { auth: "public" }), counting()),
  ]);
  const headers = { ...owner.headers, ...KEY };
  const first = await call("POST /v1/count", headers, { n: 1 });
  const again = await call("POST /v1/count?other=query", headers, { n: 1 });
  assert.deepEqual([again.status, again.data], [201, first.data]);
  assert.deepEqual([first.headers.get("Idempotent-Replay"), again.headers.get("Idempotent-Replay")], [null, "true"]);
  assert.match(again.headers.get("X-Trace-Id") ?? "", /^trc_/);
  assert.notEqual(again.headers.get("X-Trace-Id"), first.headers.get("X-Trace-Id"));
  assert.doesNotMatch(JSON.stringify(responses.prepare("SELECT * FROM responses").all()), /sess_issued/);

  assert.equal((await call("POST /v1/count", headers, { n: 2 })).error?.code, "idempotency_conflict");
  // Keys are kept apart by caller: the same key from another person is a fresh run, number 2.
  assert.equal((await call("POST /v1/count", { ...member.headers, ...KEY }, { n: 1 })).data.run, 2);
  // A public route ignores the key even when credentials are sent, so its own counter goes from 1
  // to 2.
  for (const run of [1, 2]) assert.equal((await call("POST /v1/open", headers, { n: 1 })).data.run, run);
  clock.advance(3_600_000);
  // Still run 1 after an hour, so this is a replay; a fresh run would be number 3.
  assert.equal((await call("POST /v1/count", headers, { n: 1 })).data.run, 1);
});

test("a refusal is replayed, and a failure of the server is tried again", async (t) => {
  // Run 1 is refused for its body, and the refusal is replayed. Run 2 throws here and isn't
  // stored, so the same key runs again as number 3.
  const failingOnce = counting((run) => assert.notEqual(run, 2));
  const { call, owner } = await startGateway(t, [route(declare("POST /v1/count"), failingOnce)]);
  const post = (key: string, n: unknown) => call("POST /v1/count", { ...owner.headers, "Idempotency-Key": key }, { n });
  const [refused, again] = [await post("a", "one"), await post("a", "one")];
  assert.deepEqual([again.status, again.error, again.headers.get("Idempotent-Replay")], [400, refused.error, "true"]);
  assert.equal((await post("b", 1)).status, 500);
  assert.equal((await post("b", 1)).data.run, 3);
});

test("an answer that can't be stored is still given, since its work is done", async (t) => {
  const { call, owner, responses, reported } = await startGateway(t, [route(declare("POST /v1/count"), counting())]);
  // In this mode SQLite still reads but refuses to write, so the handler runs and it is the saving
  // of its answer that fails.
  responses.database.exec("PRAGMA query_only = ON");
  assert.equal((await call("POST /v1/count", { ...owner.headers, ...KEY }, { n: 1 })).status, 201);
  assert.equal(reported.length, 1);
});

test("requests that overlap under one key take turns", async (t) => {
  const allArrived = Promise.withResolvers<void>();
  // Holds the first run until all four requests have arrived, then makes it fail. The next in line
  // does run 2 and stores it, and the other two replay that. Without turns, the runs would go up
  // to 4.
  const failingOnce = counting(async (run) => {
    await allArrived.promise;
    assert.notEqual(run, 1);
  });
  const { call, owner, identity } = await startGateway(t, [route(declare("POST /v1/count"), failingOnce)]);
  const authenticate = identity.authenticate.bind(identity);
  let arrivals = 0;
  identity.authenticate = (credential) => {
    // The fourth request has yet to join the queue at this point, so the release waits for a later
    // turn of the event loop.
    if (++arrivals === 4) setImmediate(allArrived.resolve);
    return authenticate(credential);
  };
  const post = () => call("POST /v1/count", { ...owner.headers, ...KEY }, { n: 1 });
  const answers = await Promise.all([post(), post(), post(), post()]);
  const outcomes = answers.map(({ error, data }) => error?.code ?? `run ${String(data.run)}`);
  assert.deepEqual(outcomes.sort(), ["internal", "run 2", "run 2", "run 2"]);
});

test("a stream flows at once and isn't stored; an answer without a body is", async (t) => {
  // The stream isn't closed, so a gateway that waited for the whole body would hang this test.
  const endless = () => new ReadableStream({ start: (stream) => stream.enqueue(Buffer.from("data: 1\n\n")) });
  const { url, owner, responses } = await startGateway(t, [
    route(
      declare("POST /v1/turn"),
      () => new Response(endless(), { headers: { "Content-Type": "text/event-stream" } }),
    ),
    route(declare("POST /v1/quiet"), (context) => context.body(null, 204)),
  ]);
  // Uses fetch directly, since call parses each body as JSON and would fail on these.
  const post = (path: string) => fetch(`${url}/v1/${path}`, { method: "POST", headers: { ...owner.headers, ...KEY } });
  const turn = await post("turn");
  assert.ok(turn.headers.has("X-Trace-Id"));
  for await (const chunk of turn.body ?? []) {
    assert.equal(Buffer.from(chunk).toString(), "data: 1\n\n");
    break;
  }
  assert.deepEqual(responses.prepare("SELECT * FROM responses").all(), []);
  assert.equal((await post("quiet")).status, 204);
  const again = await post("quiet");
  assert.deepEqual([again.status, again.headers.get("Idempotent-Replay")], [204, "true"]);
});

test("a record is gone the moment its lifetime is over", () => {
  const store = new SqliteIdempotencyStore(openStore(IDEMPOTENCY_FILE, IDEMPOTENCY_MIGRATIONS), 1000);
  const storedAt = (stored_at: number) => ({ fingerprint: "f", status: 200, body: "{}", content_type: "t", stored_at });
  // Of the four records, d is then replaced by one stored at 1. The get at 1000 removes a, whose
  // age has reached the lifetime, and sweep removes b and c. That leaves d, with an age of 999.
  for (const key of ["a", "b", "c", "d"]) store.put("scope", key, storedAt(0));
  store.put("scope", "d", storedAt(1));
  assert.deepEqual(store.get("scope", "a", 999), storedAt(0));
  assert.equal(store.get("scope", "a", 1000), undefined);
  assert.deepEqual([store.sweep(new FixedClock(1000)), store.size], [2, 1]);
});
