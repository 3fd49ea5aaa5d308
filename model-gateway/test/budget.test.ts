/*
 * Checks what calls cost, where that is booked and when a cap stops the next call. Each test
 * builds a gateway over a local model server, makes calls in a fixed order, and reads back usage,
 * budget and events. A call first reserves its estimated cost, which counts against the caps while
 * it is open, and is then booked at its actual or estimated usage. The number of requests at the
 * server shows whether a refusal came before any was sent.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Hold } from "@quorvane-ai/kiv-llm-client/testing";
import type { GatewayError } from "../src/index.ts";
import { costOf } from "../src/spending/cost.ts";
import { hello, meta, modelServer, source, world } from "./fixture.ts";

const DAY = 86_400_000;
const usage = { input: 1000, cached: 200, output: 100 };
const estimate = { expected_output_tokens: 100 };
/**
 * Builds a check for assert.rejects that passes only for a budget error of the given period, so a
 * test can't succeed because a different cap was hit.
 */
const exhausted =
  (period: string) =>
  ({ code, details }: GatewayError) =>
    code === "budget_exhausted" && details.period === period;

// The request names an unregistered model, the source answers as "m", and price, event and usage
// all go by the latter.
test("a call is priced and booked as the model that answered", async (t) => {
  const server = await modelServer(t, { text: "hi", usage });
  const { gateway, payloads } = world([source(server)]);
  const completion = await gateway.complete({ ...hello, model: { provider: "a", model: "unregistered" } });

  const booked = { input_tokens: 1000, cached_tokens: 200, output_tokens: 100, cost_base: 0.00102 };
  assert.deepEqual(completion.usage, booked);
  assert.deepEqual(completion.model, { provider: "a", model: "m" });
  assert.partialDeepStrictEqual(payloads("model.usage"), [
    { ...booked, model: completion.model, purpose: "run", feature: "position_run", step: { messages: 1 } },
  ]);
  assert.deepEqual(gateway.usage({ workspace_id: "w1", model: "a/m", run_id: "run_1" }), { ...booked, calls: 1 });
  // Each filter alone has to exclude the one booked call: another workspace, another role, or a
  // start later than the booking.
  for (const other of [{ workspace_id: "w2" }, { role_id: "sales" }, { since: "2026-03-30T12:00:01Z" }]) {
    assert.equal(gateway.usage({ workspace_id: "w1", ...other }).calls, 0);
  }
  await assert.rejects(gateway.complete({ ...hello, model: { provider: "b", model: "x" } }), {
    code: "invalid_input",
    details: { model: "b/x" },
  });
});

// Of 1000 input tokens 300 were read from the cache, so the claimed 900 written are held down to
// the remaining 700. Those cost 1.25 times the input price, 1250 instead of 1000, which gives
// 0.905 in all.
test("cache counts never exceed the input", () => {
  const tokens = { input_tokens: 1000, cached_tokens: 300, cache_write_tokens: 900, output_tokens: 0 };
  assert.equal(costOf({ in: 1000, out: 0, cached: 100 }, tokens), (700 * 1250 + 300 * 100) / 1e6);
});

// One call costs 0.00102. The first is let in by its estimate and then passes the day's cap of
// 0.001, so later ones that day are refused. The clock starts on 30 March, so two days later a new
// month begins and both sums start again.
test("the caps of day and month hold across a restart, for each workspace apart, until their period ends", async (t) => {
  const server = await modelServer(t);
  server.otherwise = { text: "hi", usage };
  const { gateway, start, clock, payloads } = world([source(server)], {
    budget: { per_day: 0.001, per_month: 0.002 },
    estimate,
  });
  await gateway.complete(hello);
  await assert.rejects(gateway.complete(hello), exhausted("day"));
  await assert.rejects(gateway.complete(hello), exhausted("day"));
  // Two refusals have happened by now, but the freeze is announced once.
  assert.deepEqual(payloads("model.budget_frozen"), [{ period: "day", cap: 0.001, used: 0.00102 }]);
  // Every start() stands for a restart, so the amount spent has to come from what was stored, not
  // from memory.
  await assert.rejects(start().complete(hello), exhausted("day"));
  assert.partialDeepStrictEqual(start().budget({ workspace_id: "w1" }), {
    used_base: 0.00102,
    cap_base: 0.001,
    frozen: true,
  });
  assert.equal(server.requests.length, 1);

  // The second workspace has a budget of its own and isn't held up by the first one's freeze.
  await gateway.complete({ ...hello, meta: { ...meta, workspace_id: "w2" } });
  clock.advance(DAY);
  await start().complete(hello);
  // The second day's call brings the month to 0.00204, above 0.002. The day's cap is passed as
  // well, and the month is the one reported.
  await assert.rejects(start().complete(hello), exhausted("month"));
  clock.advance(DAY);
  await start().complete(hello);
  assert.deepEqual(start().spent("w1"), { day: "2026-04-01", day_base: 0.00102, month_base: 0.00102 });
});

// The cap of 0.0003 has room for one estimate but not for two.
test("an open reservation counts, and a failed call gives its own back", async (t) => {
  const hold = new Hold();
  const server = await modelServer(t, hold.before({ status: 400, message: "bad" }), { text: "hi" });
  const { gateway, payloads } = world([source(server)], { budget: { per_day: 0.0003 }, estimate });
  const first = gateway.complete(hello);
  // The second call may start only once the first has reached the server, with its reservation
  // still open.
  await hold.reached;
  await assert.rejects(gateway.complete(hello), exhausted("day"));
  // A refusal caused by a reservation alone is no freeze, since nothing has been spent yet.
  assert.deepEqual(payloads("model.budget_frozen"), []);
  hold.release();
  await assert.rejects(first, { status: 400 });
  assert.equal((await gateway.complete(hello)).text, "hi");
});

// A million input tokens recorded from outside cost exactly 1, and reaching the cap of 1 is enough
// to be refused. Another run still goes through.
test("a run's cap counts outside usage, leaves other runs alone, and can be raised", async (t) => {
  const server = await modelServer(t, { text: "one" }, { text: "two" });
  const { gateway, policy, payloads } = world([source(server)], { budget: { per_run: 1 } });
  gateway.recordExternal({
    meta,
    model: policy.default,
    usage: { input_tokens: 1e6, output_tokens: 0, cached_tokens: 0 },
  });
  await assert.rejects(gateway.complete(hello), exhausted("run"));
  assert.deepEqual(payloads("model.run_budget_exhausted"), [{ used: 1, cap: 1 }]);
  await gateway.complete({ ...hello, meta: { ...meta, run_id: "run_2" } });
  gateway.reconfigure({ policy: { ...policy, budget: {} } });
  // A cap given with the call applies even though the policy no longer has any. Without it the
  // same run goes on.
  await assert.rejects(gateway.complete({ ...hello, run_cap: 0.5 }), exhausted("run"));
  await gateway.complete(hello);
  assert.equal(gateway.budget({ workspace_id: "w1" }), undefined);
});

// The halt begins while the server handles the first request. Its 500 would otherwise lead to a
// retry, which has to end as "halted" instead. The other kinds of call are then stopped before
// they send anything, so the server sees one request in total.
test("under the halt nothing reaches a provider, not even a retry", async (t) => {
  let halted = false;
  const server = await modelServer(t, () => {
    halted = true;
    return { status: 500, message: "down" };
  });
  const { gateway } = world(
    [source(server, "a", { embeddingModel: "e", transcriptionModel: "t" })],
    {},
    { halted: () => halted },
  );
  const calls = [
    () => gateway.complete(hello),
    () => gateway.embed(["x"], meta),
    () => gateway.transcribe({ bytes: new Uint8Array(1), mime: "audio/wav" }, meta),
    () => gateway.images.generate({ prompt: "x", meta }),
    () => gateway.decide({ purpose: "p", meta, input: [], questions: [] }),
  ];
  for (const call of calls) await assert.rejects(call, { code: "halted" });
  assert.equal(server.requests.length, 1);
});

// Both calls fail at the first source and move on to the second, where the cap leaves room for
// only one of them.
test("a source that stands in has to fit the cap at its own price", async (t) => {
  const down = await modelServer(t, { status: 401, message: "no" }, { status: 401, message: "no" });
  const hold = new Hold();
  const paid = await modelServer(t, hold.before({ text: "hi", usage }), { text: "too much", usage });
  const { gateway } = world([source(down, "free"), source(paid)], {
    default: { provider: "free", model: "m" },
    source_fallback: { enabled: false, own: [{ provider: "a", model: "m" }] },
    budget: { per_day: 0.0003 },
    estimate,
  });
  // Which of the two gets the room isn't fixed, so the outcomes are sorted before they are
  // compared.
  const calls = Promise.allSettled([gateway.complete(hello), gateway.complete(hello)]);
  await hold.reached;
  hold.release();
  assert.deepEqual((await calls).map(({ status }) => status).toSorted(), ["fulfilled", "rejected"]);
  assert.equal(paid.requests.length, 1);
});

// Each broken answer of 4000 characters is booked as 1000 output tokens. After the first attempt a
// second still fits under 0.003, but a third doesn't, so the call ends with the budget error. No
// reservation may be left over.
test("an answer that breaks off is booked by estimate, and no retry passes the cap", async (t) => {
  const server = await modelServer(t);
  server.otherwise = { text: "x".repeat(4000), end: "cut" };
  const { gateway } = world([source(server)], { budget: { per_day: 0.003 }, estimate });
  await assert.rejects(gateway.complete(hello), exhausted("day"));
  assert.equal(server.requests.length, 2);
  assert.partialDeepStrictEqual(gateway.usage({ workspace_id: "w1" }), { output_tokens: 2000, calls: 2 });
  assert.equal(gateway.budget({ workspace_id: "w1" })?.reserved_base, 0);
});

// The first call is stopped at its first delta and still resolves, with what it had cost. The
// second reports zero tokens. Both wrote the same 400 characters, so both are booked by estimate
// at 0.000203.
test("what a stopped call had written is booked, and so is an answer that claims no tokens", async (t) => {
  const text = "x".repeat(400);
  const server = await modelServer(t, { text, end: "stall" }, { text, usage: { input: 0, output: 0 } });
  const { gateway } = world([source(server)]);
  const stop = new AbortController();
  const stopped = await gateway.complete({ ...hello, signal: stop.signal, on_delta: () => stop.abort() });
  const uncounted = await gateway.complete(hello);
  assert.deepEqual([stopped.usage.cost_base, uncounted.usage.cost_base], [0.000203, 0.000203]);
  assert.equal(gateway.spent("w1").day_base, 0.000406);
});
