/*
 * Follows the seeded demo from a decision on a card to its effect: a mail that leaves, an order
 * that is paid for, or nothing at all. startDemo waits for two reply drafts, and decide approves
 * or edits a card and lets enough time pass for it to be carried out. The last test starts a
 * server without the demo feature and shows that none of this exists there.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { CardView } from "@plenvaro/api";
import type { CreditsView } from "@plenvaro/api/routes/cloud/credits";
import type { OrderCard, ServiceOrderView } from "@plenvaro/api/routes/cloud/services";
import { CLOUD_STAND_IN_BASE_URL } from "@plenvaro/contracts/cloud/addresses";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { dataOf, type InProcessServer, startTestServer, until } from "@plenvaro/server/testing";
import { NOT_DELIVERED_MESSAGE } from "../../src/cards/execution/execution-fallback.ts";
import { demoFeature } from "../../src/demo/feature.ts";
import { letClaraWrite, seedDemo } from "../../src/demo/seed.ts";
import { createDemoWorld } from "../../src/demo/world.ts";
import { brandOf, openMatter, settled } from "../runs/run-kit.ts";

const ENV = { PLENVARO_CLOUD_BASE_URL: CLOUD_STAND_IN_BASE_URL };

/**
 * Returns once two drafts are there. The first comes from seedDemo, which gives its id; the second
 * is whichever other draft turns up after Clara has written. Without the wait a test could begin
 * before her mail has been worked on.
 */
async function startDemo(t: TestContext) {
  const world = createDemoWorld();
  const server = await startTestServer(t, { env: ENV, features: [demoFeature(world)], standIns: world.standIns });
  world.cloud.frame.now = () => server.now();
  const first = await seedDemo(server.inside, world);
  await letClaraWrite(server.inside, world);
  const drafts = () => brandOf(server).cards.list({ kind: "outbound_draft" });
  const [second] = await until(() => {
    const others = drafts().filter(({ id }) => id !== first.reply);
    return others.length > 0 && others;
  });
  assert.ok(second);
  // Reads what the mail connector has recorded as outbound, so a draft that was approved but not
  // sent doesn't count.
  const sent = () =>
    world.connectorOf(brandOf(server)).state.messages.filter(({ direction }) => direction === "outbound");
  return { server, owner: server.owner, world, first, second, drafts, sent };
}

const cardOf = ({ owner }: InProcessServer, id: string) => dataOf(owner.get<CardView>(`/v1/approvals/${id}`));

/**
 * Fetches the card anew each time, because a decision must carry the token that goes with it. The
 * clock then moves 6 seconds so that the decision can take effect. The raw answer is returned,
 * which lets a test look at a refusal.
 */
async function decide(server: InProcessServer, id: string, decision: object) {
  const { decision_token } = await cardOf(server, id);
  const answer = await server.owner.post<CardView>(`/v1/approvals/${id}/decide`, { ...decision, decision_token });
  await server.advance(6_000);
  return answer;
}

test("an edited draft leaves as it was edited, once, and none under the halt", async (t) => {
  const { server, owner, second, first, sent } = await startDemo(t);
  const text = "Hello Clara, I'm sorry, but the 30 days for a return are over.";
  const { payload } = await cardOf(server, second.id);
  // Changes just the text and keeps the rest of the payload, recipients included, as the card had
  // it.
  const { body, ...rest } = payload as { body: object };
  const edited = { action: "approve_edited", edited_payload: { ...rest, body: { ...body, text } } };
  assert.equal((await decide(server, second.id, edited)).status, 200);
  const said = () => sent().map(({ to, body }) => [to, body]);
  await until(() => said().length > 0);
  assert.deepEqual(said(), [[["clara.stein@example.com"], text]]);
  assert.deepEqual((await cardOf(server, second.id)).execution, { outcome: "demo" });
  const timeline = await settled(owner, second.subject.matter_id ?? "");
  assert.ok(
    timeline.some((line) => line.text.startsWith("演示：")),
    JSON.stringify(timeline),
  );
  // A second decision on the same card is a conflict. The count of sent mails at the end confirms
  // that it sent nothing more.
  assert.equal((await decide(server, second.id, { action: "approve" })).status, 409);

  // The halt stops the sending, not the decision: the second card is approved and stays in that
  // state, and the number of mails that left is still 1.
  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: true }));
  await decide(server, first.reply, { action: "approve" });
  assert.equal((await cardOf(server, first.reply)).state, "approved");
  assert.equal(said().length, 1);
  assert.deepEqual(server.reports, []);
});

test("a customer's mail that the newcomer posts leads to cards, and a faulty one is refused", async (t) => {
  const { server, owner, drafts } = await startDemo(t);
  const post = (mail: unknown) => owner.post("/v1/demo/mail", mail);
  // Without a sender there is nobody to answer, so the mail is turned down before a run can start.
  assert.partialDeepStrictEqual(await post({ body: "Hi" }), {
    status: 400,
    error: { code: "invalid_input", message: "入站邮件缺 from" },
  });
  const body = "I would like to cancel order 1002 and get a refund, please.";
  assert.equal((await post({ from: "ben.ortiz@example.com", subject: "Order 1002", body })).status, 200);
  // Three drafts: the seeded one, the one for Clara and the one for this mail.
  await until(() => drafts().length === 3);
  assert.partialDeepStrictEqual(await (await owner.fetch("/app/bootstrap.json")).json(), { demo: true });
  // An ordinary member is known to the server but may not look at the demo's observations, hence
  // 403. On a server without the demo the same path gives 404.
  const stranger = await server.addPerson({ role_id: "common.member" });
  assert.equal((await stranger.get("/v1/demo/observations")).status, 403);
});

test("a run that no script fits says so, and does nothing", async (t) => {
  const { server, owner } = await startDemo(t);
  // Noted before the run, so that the cards of the seeded shop don't count against it.
  const cards = brandOf(server).cards.list({}).length;
  const { id } = await openMatter(owner, "写一首关于帐篷的诗");
  const timeline = await settled(owner, id);
  assert.ok(
    timeline.some(({ text }) => text.includes("演示里没有这段：")),
    JSON.stringify(timeline),
  );
  assert.equal(brandOf(server).cards.list({}).length, cards);
  const logged = brandOf(server).events.read({ types: ["run.started", "tool.call"] });
  // The seeded runs did call tools. This makes sure that the list for the new run below is short
  // because the run did nothing, not because the log holds no such events.
  assert.ok(logged.some(({ type }) => type === "tool.call"));
  const ofRun = logged.filter(({ correlation }) => correlation.work_item_id === id);
  assert.deepEqual(
    ofRun.map(({ type }) => type),
    ["run.started"],
  );
});

test("a paid service is ordered and followed to its end, for exactly its price", async (t) => {
  const { server, owner } = await startDemo(t);
  // Lets 61 seconds pass before each reading, so that an order just placed has time to show in the
  // balance. A month without use counts as 0.
  const credits = async () => {
    await server.advance(61_000);
    const { balance, month_credits } = await dataOf(owner.get<CreditsView>("/v1/cloud/credits"));
    return { available: Number((balance as { available: number } | undefined)?.available), used: month_credits ?? 0 };
  };
  const order = (quantity: number) =>
    dataOf(
      owner.post<OrderCard>("/v1/cloud/services/orders", {
        service_id: "product-photos",
        lines: [{ item_id: "photo", quantity }],
      }),
    );
  const before = await credits();
  // An order too large for the balance: at 4 credits apiece, 1,000 pictures would cost 4,000. It
  // is approved, fails when it is carried out, and must leave the credits untouched.
  const dear = await order(1_000);
  await decide(server, dear.approval_item_id, { action: "approve" });
  assert.equal((await cardOf(server, dear.approval_item_id)).state, "apply_failed");
  assert.deepEqual(await credits(), before);

  const { approval_item_id } = await order(2);
  await decide(server, approval_item_id, { action: "approve" });
  // Each call moves the clock on by 5 minutes, so repeating it in until is what brings the order
  // forward to its delivery.
  const ordered = async () => {
    await server.advance(5 * MINUTE_MS);
    const [latest] = await dataOf(owner.get<ServiceOrderView[]>("/v1/cloud/services/orders?status=all"));
    return latest;
  };
  const { id } = await until(async () => {
    const latest = await ordered();
    return latest?.status === "delivered" && latest;
  });
  // Delivery doesn't end the order; the customer's acceptance does.
  await dataOf(owner.post(`/v1/cloud/services/orders/${id}/accept`));
  assert.equal((await ordered())?.status, "completed");
  // Measured from before the failed order: 2 pictures at 4 credits make 8, taken from the balance
  // once and added to the month's use.
  assert.deepEqual(await credits(), { available: before.available - 8, used: before.used + 8 });
});

// The cloud's address is the demo's here, but the demo feature is left out. The address alone must
// not switch anything of the demo on.
test("a real server has nothing of the demo, whatever its cloud's address", async (t) => {
  const server = await startTestServer(t, { env: ENV });
  const { owner } = server;
  assert.equal(((await (await owner.fetch("/app/bootstrap.json")).json()) as { demo: boolean }).demo, false);
  for (const path of ["/v1/demo/observations", "/v1/demo/mail"]) assert.equal((await owner.get(path)).status, 404);
  const { id } = await openMatter(owner, "退款");
  const timeline = await settled(owner, id);
  assert.ok(timeline.some(({ text }) => text.includes("模型")) && !timeline.some(({ text }) => text.includes("演示")));

  // Proposes a message for a channel that nothing delivers to. Approving it has to end in a
  // failure that says so, where the demo would record its own outcome.
  const card = await brandOf(server).cards.propose({
    kind: "outbound_draft",
    role_id: "common.owner",
    title: "A message",
    summary: "",
    priority: "queue",
    payload: { channel: "pigeon", body: { text: "Hello." } },
    proposer: { kind: "system", id: "test" },
    subject: { object: { type: "thread", id: "t1" } },
    evidence: { source_events: [], provenance: { seen: [] } },
    routing: {
      rule: "owner",
      recipients: [],
      escalation: { after_hours: 24, business_hours: true, chain: [], escalated_at: [] },
      separation_of_duties: false,
    },
  });
  await decide(server, card.id, { action: "approve" });
  await server.advance(120_000);
  // The card has no "apply" until its execution has been tried, so the wait ends with the final
  // state and not with the one right after the approval.
  const { state, execution } = await until(async () => {
    const now = await cardOf(server, card.id);
    return now.apply !== undefined && now;
  });
  assert.deepEqual(
    [state, execution],
    ["apply_failed", { outcome: "not_done", reason: NOT_DELIVERED_MESSAGE, not_wired: true }],
  );
});
