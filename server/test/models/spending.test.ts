/*
 * Puts a test server in front of fake model sources that answer with fixed token usage, then
 * checks what a call costs, what stops it and who pays. A call goes from the asking client through
 * budget and halt to a source, and its cost is booked from the usage in the answer. The tests read
 * the result from both ends: the server's error or usage report, and the list of requests the fake
 * source received. Order matters within a test, because a cap only bites once an earlier call has
 * been booked. Restarts and clock moves show which state is stored and which belongs to one day.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ModelBudgetView, SourceView, UsageReport } from "@plenvaro/api";
import { CONTENT_REFUSED } from "@plenvaro/model-gateway";
import { addModelSource, type Client, dataOf, startTestServer } from "../../src/testing/index.ts";
import { Chat } from "../assistant/chat-kit.ts";
import { ask, DEFAULTS, eventsOf, modelsOf, PROVIDERS } from "./models-kit.ts";

/**
 * Prices are per million tokens and cached input is part of the input: 800 × 1 + 200 × 0.1 + 100 ×
 * 2 = 1020, divided by a million is 0.00102. Change PRICED and this has to change with it.
 */
const COST = 0.00102;
const PRICED = {
  source: { price_in: 1, price_out: 2, price_cached: 0.1 },
  otherwise: { text: "ok", usage: { input: 1000, cached: 200, output: 100 } },
};

/**
 * Sums of such small floats carry rounding noise, so costs are compared at ten decimals.
 */
const near = (cost: number): number => Number(cost.toFixed(10));
const usageOf = (client: Client, query = "") => dataOf(client.get<UsageReport>(`/v1/models/usage${query}`));

test("a used-up day reaches no provider, also after a restart, and the next day does", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const peer = await addModelSource(t, owner, PRICED);
  assert.equal(near((await ask(server)).usage.cost_base), COST);

  // The cap lies just below the 0.00102 already booked, so the day is used up the moment it is
  // set.
  await dataOf(owner.put(DEFAULTS, { budget: { per_day: 0.001, per_month: null } }));
  await assert.rejects(ask(server), { code: "budget_exhausted" });
  await server.restart();
  await assert.rejects(ask(server), { code: "budget_exhausted" });
  assert.equal((await owner.post(`${PROVIDERS}/local/test`)).error?.code, "budget_exhausted");
  // Still the one request from before the cap: neither the two asks nor the source's own test got
  // through.
  assert.equal(peer.requests.length, 1);
  const { caps, day } = await dataOf(owner.get<ModelBudgetView>("/v1/models/budget"));
  // The month's cap was sent as null and is absent here, so null means no cap and not a cap of
  // zero.
  assert.deepEqual([caps, day?.frozen], [{ per_day: 0.001 }, true]);

  await server.moveClock(24 * 3_600_000);
  // This call passes although it ends up costing 0.00102, more than the whole day's 0.001. The
  // real cost is known only once the answer reports its usage.
  await ask(server, owner, { max_output_tokens: 100 });
  const { total, groups } = await (await modelsOf(server)).desk.usage({ group_by: "day" });
  assert.deepEqual([near(total.cost_base), groups.map(({ key }) => key)], [2 * COST, ["2026-03-02", "2026-03-03"]]);
});

test("under the halt no model is called, and the budget can still be read", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const peer = await addModelSource(t, owner, PRICED);
  await dataOf(owner.put("/v1/halt", { scope: "model", on: true }));
  await assert.rejects(ask(server), { code: "halted" });
  for (const probe of ["test", "vision-test", "models/refresh"]) {
    assert.equal((await owner.post(`${PROVIDERS}/local/${probe}`)).error?.code, "halted");
  }
  assert.equal((await owner.get("/v1/models/budget")).status, 200);
  // Both of the peer's lists are added up, so a probe that isn't a model call would show too.
  assert.equal(peer.requests.length + peer.otherRequests.length, 0);
});

test("a source's test is booked, also when the model refuses", async (t) => {
  const server = await startTestServer(t);
  // Answers in the list are used before `otherwise`. Spreading the priced answer keeps its usage,
  // so the refusal has a cost to book.
  await addModelSource(t, server.owner, { ...PRICED, answers: [{ ...PRICED.otherwise, stop: "refusal" }] });
  await dataOf(server.owner.post(`${PROVIDERS}/local/test`));
  assert.equal(near((await usageOf(server.owner)).total.cost_base), COST);
});

test("a rejected key hands over to the next source and is announced once; a model's refusal doesn't", async (t) => {
  const server = await startTestServer(t);
  const first = await addModelSource(t, server.owner, {
    id: "first",
    source: { label: "First" },
    answers: [{ stop: "refusal" }],
  });
  const second = await addModelSource(t, server.owner, {
    id: "second",
    source: { label: "Second" },
    otherwise: { text: "ok" },
  });
  // A refusal is the model's answer, not a failure of the source, so it goes back to the caller
  // and the second source is left alone.
  await assert.rejects(ask(server), { code: CONTENT_REFUSED });
  assert.equal(second.requests.length, 0);

  // The peer now expects another key than the one the server has stored, which makes the stored
  // one a rejected key.
  first.apiKey = "rotated";
  // Both asks finish before the loop starts. Each reports the switch to its caller, while the
  // event checked below is raised once for the two.
  for (const { model, switch_message } of [await ask(server), await ask(server)]) {
    assert.equal(model.provider, "second");
    assert.match(switch_message ?? "", /First.*Second/);
  }
  const notices = eventsOf(server, "model_source.key_rejected").map(({ payload }) => payload);
  assert.deepEqual(notices, [{ provider: "first", label: "First" }]);
});

test("an added brand follows its company's settings, can't change them, and spends apart", async (t) => {
  const server = await startTestServer(t);
  const added = await server.addBrand();
  const models = await modelsOf(server, added);
  await addModelSource(t, server.owner, PRICED);
  // `models` was fetched before the source existed, so the brand sees the company's later change
  // without being loaded again.
  assert.equal(models.configured(), true);
  await dataOf(server.owner.put(DEFAULTS, { budget: { per_day: 0.001 } }));
  const small = { max_output_tokens: 100 };
  // This books 0.00102 on the brand's own account, past the inherited cap of 0.001, so the next
  // ask fails.
  await ask(server, added, small);
  await assert.rejects(ask(server, added, small), { code: "budget_exhausted" });
  // The refused ask isn't counted as a call, and nothing of the brand's spending lands on the
  // owner's side.
  assert.deepEqual([(await usageOf(server.owner)).total.calls, (await usageOf(added)).total.calls], [0, 1]);
  await ask(server, server.owner, small);

  const changes = [
    added.put(DEFAULTS, { budget: {} }),
    added.delete(`${PROVIDERS}/local`),
    added.put(`${PROVIDERS}/local`, { model: "m" }),
  ];
  assert.deepEqual(
    (await Promise.all(changes)).map(({ status }) => status),
    [403, 403, 403],
  );
  // The owner's brand has no company above it to inherit from, so the switch is a bad request
  // there, not a forbidden one.
  assert.equal((await server.owner.put("/v1/models/inherit", { inherit_org: false })).status, 400);

  await dataOf(added.put("/v1/models/inherit", { inherit_org: false }));
  await server.restart();
  assert.equal((await modelsOf(server, added)).configured(), false);
  await addModelSource(t, added, { apiKey: "sk-the-added-brands-key", otherwise: { text: "its own" } });
  assert.equal((await ask(server, added)).text, "its own");
  // The owner's ask above used up the same day's 0.001. Without lifting the cap the last ask would
  // fail on the budget and say nothing about the source.
  await dataOf(server.owner.put(DEFAULTS, { budget: {} }));
  assert.equal((await ask(server)).text, "ok");
});

test("typed prices win over the catalogue's and stay; the source's other models cost what it lists", async (t) => {
  const server = await startTestServer(t);
  const save = async (input: object) => {
    const saved = await dataOf(server.owner.put<SourceView>(`${PROVIDERS}/o`, input));
    return [saved.price_source, saved.price_in];
  };
  const source = {
    base_url: "https://eu.api.openai.com/v1",
    model: "gpt-4o-2024-08-06",
    models: ["gpt-4o-mini", "x"],
    api_key: "sk-unused",
  };
  assert.deepEqual(await save(source), ["catalog", 2.5]);
  // A put changes just the fields it names: the address, models and key saved before stay, and the
  // typed price turns the price source to manual.
  assert.deepEqual(await save({ price_in: 9 }), ["manual", 9]);
  assert.deepEqual(await save({ label: "Renamed" }), ["manual", 9]);

  // Only the input price was typed, so the output price is still the catalogue's 10.
  assert.equal((await modelsOf(server)).priceOf({ provider: "o", model: source.model })?.out, 10);

  await dataOf(server.owner.put(`${PROVIDERS}/o/models`, { enabled: source.models }));
  const models = await modelsOf(server);
  // The typed 9 belongs to the source's main model alone. The second model gets its listed 0.15,
  // and "x", which has no listed price, counts as 0 and not as undefined.
  assert.deepEqual(
    [source.model, ...source.models].map((model) => models.priceOf({ provider: "o", model })?.in),
    [9, 0.15, 0],
  );
  // Asking for the catalogue again drops the typed 9.
  assert.deepEqual(await save({ price_source: "catalog" }), ["catalog", 2.5]);
});

test("in a chat the person is told of another source, of a used-up budget and of the halt", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  await addModelSource(t, owner, { id: "first", source: { label: "First", api_key: "sk-rejected" } });
  const second = await addModelSource(t, owner, { ...PRICED, id: "second" });
  const chat = await Chat.open(owner);
  const turn = await chat.say("你好");
  assert.equal(turn.text, "ok");
  // The second source was given no label, so the notice is matched by its id.
  assert.match(turn.all("notice")[0]?.text ?? "", /First.*second/);
  assert.equal(
    near((await usageOf(owner, "?group_by=feature")).groups.find(({ key }) => key === "assistant")?.cost_base ?? 0),
    COST,
  );

  await dataOf(owner.put(DEFAULTS, { budget: { per_day: 0.001 } }));
  // Counted before the two turns that must fail, so that the last line can show neither reached
  // the source.
  const asked = second.requests.length;
  assert.match((await chat.say("再说一句")).all("error")[0]?.message ?? "", /今天的模型预算不够了/);
  // The budget is still used up at this point, yet the person is told of the halt: it takes
  // precedence over the budget.
  await dataOf(owner.put("/v1/halt", { scope: "model", on: true }));
  assert.match((await chat.say("还在吗")).all("error")[0]?.message ?? "", /halted/);
  assert.equal(second.requests.length, asked);
});
