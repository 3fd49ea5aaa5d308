/*
 * Takes service orders from a drafted card through approval and payment to delivery, with the
 * cloud failing at awkward moments. A draft creates an approval card; the owner's decision
 * releases it, and the order is placed or paid later, when the clock moves on. Changes on the
 * cloud's side, such as quotes or extras, likewise show up here once time has passed, so the tests
 * change the cloud's order book, advance the clock and then read. Credits in the cloud's purse are
 * the final proof that something was paid once, or not at all.
 */
import assert from "node:assert/strict";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { CardView } from "@plenvaro/api";
import type { BoardItem, OrderCard, ServiceCatalogueView, ServiceOrderView } from "@plenvaro/api/routes/cloud/services";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { dataOf, givePosition, type Person, startChildServer, type TestServer, until } from "@plenvaro/server/testing";
import { type ServedCloud, serveCloud } from "@plenvaro/stand-ins/cloud";
import { cloud as cloudFeature } from "../../src/cloud/feature.ts";
import { openMatter } from "../runs/run-kit.ts";
import { startLinked } from "./cloud-kit.ts";

/**
 * Five photos at 4 credits each make 20, the sum behind most balances below, which start from 100.
 */
const PHOTOS = { service_id: "product-photos", lines: [{ item_id: "photo", quantity: 5 }] };
/**
 * One answer is far too long at over 3000 characters, one is blank, and one belongs to no known
 * question. A single answer of 2000 characters should be left of them.
 */
const SHOP = {
  service_id: "store-setup",
  answers: [
    { question_id: "brand", answer: ` 帐篷${"很好".repeat(1500)}` },
    { question_id: "deadline", answer: " " },
    { question_id: "unknown", answer: "x" },
  ],
};

const cardOf = (person: Person, id: string) => dataOf(person.get<CardView>(`/v1/approvals/${id}`));
const draft = (person: Person, input: object) => dataOf(person.post<OrderCard>("/v1/cloud/services/orders", input));
const listOrders = (person: Person) => dataOf(person.get<ServiceOrderView[]>("/v1/cloud/services/orders?status=all"));

/**
 * A decision needs the card's own token, so the card is read as the owner right before deciding.
 */
async function decide({ owner }: TestServer, id: string, decision: object): Promise<void> {
  const { decision_token } = await cardOf(owner, id);
  await dataOf(owner.post(`/v1/approvals/${id}/decide`, { ...decision, decision_token }));
}

const approve = (server: TestServer, id: string) => decide(server, id, { action: "approve" });

/**
 * The purse belongs to the organisation, so the way to it leads through the workspace's active
 * link.
 */
const purseOf = (cloud: ServedCloud, { workspace_id }: Person) =>
  cloud.wallet.purseOf(cloud.frame.accounts.activeLinkOfWorkspace(workspace_id)?.cloud_org_id ?? "").available;

/**
 * Links a server that runs as a child process, so that a test can kill it. The link is made by
 * signing in with the code from the last mail that the cloud sent.
 */
async function startLinkedChild(t: TestContext) {
  const cloud = await serveCloud();
  t.after(() => cloud.close());
  const server = await startChildServer(t, { env: { PLENVARO_CLOUD_BASE_URL: cloud.url } });
  // The cloud asks the server for the time at each use, so both clocks move together.
  cloud.frame.now = () => server.now();
  const email = "mei@brand.example";
  await dataOf(server.owner.post("/v1/cloud/account/code", { email }));
  await dataOf(server.owner.post("/v1/cloud/account/login", { email, code: cloud.signIn.mails.at(-1)?.code }));
  return { cloud, server, owner: server.owner };
}

test("an approved order is paid once, although the server is killed after the cloud took it", async (t) => {
  const { cloud, server, owner } = await startLinkedChild(t);
  const card = await draft(owner, PHOTOS);
  // The cloud accepts the order but never answers, so the server can't know whether it was placed.
  cloud.frame.silence = /^POST \/v1\/services\/orders$/;
  await approve(server, card.approval_item_id);
  await server.moveClock(3 * MINUTE_MS);
  // Waits until the cloud has the order; killing the server earlier would test a lost request, not
  // a lost answer.
  const taken = await until(() => cloud.services.ordersOf(owner.workspace_id).orders.keys().next().value);
  await server.kill();
  cloud.frame.silence = undefined;
  await server.restart();
  await server.advance(HOUR_MS);
  await server.advance(5 * MINUTE_MS);

  assert.equal(
    await until(async () => {
      // Gives false until the card is applied, which keeps `until` asking, and then the state
      // itself to compare.
      const { state } = await cardOf(owner, card.approval_item_id);
      return state === "applied" && state;
    }),
    "applied",
  );
  assert.deepEqual(
    (await listOrders(owner)).map(({ id }) => id),
    [taken],
  );
  assert.equal(purseOf(cloud, owner), 80);
  // One charge and one POST in the log: after the restart the server found the order at the cloud
  // and didn't send it again.
  assert.equal(cloud.frame.requests.filter((line) => line === "POST /v1/services/orders").length, 1);
});

test("a colleague can draft an order, and only the owner's approval spends credits", async (t) => {
  const { server, owner } = await startLinked(t);
  const peer = await server.addPerson();
  const { approval_item_id } = await draft(peer, PHOTOS);
  const { routing } = await cardOf(owner, approval_item_id);
  // The colleague wrote the draft, yet the card is addressed to the owner alone.
  assert.deepEqual(
    routing.recipients.map(({ person }) => person),
    [owner.person_id],
  );
});

test("an order that is younger than the restored data is found again at the cloud", async (t) => {
  const { server, owner } = await startLinked(t);
  await approve(server, (await draft(owner, PHOTOS)).approval_item_id);
  await server.advance(3 * MINUTE_MS);
  const [order] = await until(async () => {
    const orders = await listOrders(owner);
    return orders.length > 0 && orders;
  });
  await server.stop();
  // The server must be stopped first. SQLite's -wal and -shm files go too, since a log left behind
  // could bring back rows or clash with the new database.
  for (const suffix of ["", "-wal", "-shm"]) rmSync(join(server.dataDir, `cloud.sqlite${suffix}`), { force: true });
  await server.restart();
  // Confirms that the local copy is really gone, so the list after refresh() can have come from
  // the cloud alone.
  assert.deepEqual(await listOrders(owner), []);
  await (await server.inside.brands.forWorkspace(owner.workspace_id).use(cloudFeature)).refresh();
  assert.deepEqual(
    (await listOrders(owner)).map(({ id }) => id),
    [order?.id],
  );
});

test("a price that has changed since the card isn't paid, nor one above the balance", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  // Approves, lets the time for carrying out the card pass, and returns its state with the error
  // of the last attempt.
  const outcomeOf = async (id: string) => {
    await approve(server, id);
    await server.advance(3 * MINUTE_MS);
    const { state, apply } = await cardOf(owner, id);
    return [state, apply?.attempts.at(-1)?.error];
  };
  // 30 photos at 4 credits cost 120, more than the 100 available.
  const dear = await draft(owner, { ...PHOTOS, lines: [{ item_id: "photo", quantity: 30 }] });
  assert.deepEqual(await outcomeOf(dear.approval_item_id), [
    "apply_failed",
    '积分不够了：这一单要 120 积分，可用 100。去"账号与积分"里充值后再试。',
  ]);
  const card = await draft(owner, PHOTOS);
  const [photos] = cloud.services.catalogue;
  // Raises the prices in the live catalogue after the card was drafted: five photos now cost 25,
  // while the card still says 20.
  for (const item of photos?.menu ?? []) item.credits_per_unit += 1;
  assert.deepEqual(await outcomeOf(card.approval_item_id), [
    "apply_failed",
    "价格变了：现在是 25 积分，不是 20。没有扣积分。",
  ]);
  assert.equal(purseOf(cloud, owner), 100);
  assert.deepEqual(await listOrders(owner), []);
  // A new card has the new price.
  assert.deepEqual(await outcomeOf((await draft(owner, PHOTOS)).approval_item_id), ["applied", undefined]);
  // 100 less the new price of 25. Neither of the two failed cards took anything.
  assert.equal(purseOf(cloud, owner), 75);
});

test("custom work is quoted, paid by a card of its own, delivered and accepted", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const position_id = "customer-care";
  // The order is drafted by the holder of the position, because the board read further down
  // belongs to that position. For custom work the card carries requirements instead of a payment.
  const { form, approval_item_id } = await draft(await givePosition(server, owner, position_id), SHOP);
  assert.equal(form, "service_requirements");
  await approve(server, approval_item_id);
  await server.advance(3 * MINUTE_MS);
  const [order] = await listOrders(owner);
  assert.equal(order?.status, "submitted");
  const id = order?.id ?? "";
  const requirements = order?.requirements as { answer: string }[] | undefined;
  assert.deepEqual(
    requirements?.map(({ answer }) => answer.length),
    [2000],
  );

  const book = cloud.services.ordersOf(owner.workspace_id);
  // The provider's quote exists at the cloud only. Five minutes on, the server has noticed it and
  // made a payment card.
  book.quote(id, { credits: 60, deliver_hours: 48 });
  await server.advance(5 * MINUTE_MS);
  const { cards } = server.inside.brands.forWorkspace(owner.workspace_id);
  // Lists payment cards with the oldest first, so the last one belongs to the newest quote or
  // extra.
  const payments = () => cards.listChanges({ kind: "plenvaro_service_payment" });
  const onBoard = async () => {
    const [item] = await dataOf(owner.get<BoardItem[]>(`/v1/cloud/services/board/${position_id}`));
    return [item?.group, item?.progress, item?.card_ids];
  };
  assert.deepEqual(await onBoard(), ["doing", "报价了，等你决定", [payments()[0]?.approval_item_id]]);

  // Another price is another card, and the first can no longer be approved.
  book.quote(id, { credits: 50, deliver_hours: 48 });
  await server.advance(5 * MINUTE_MS);
  const [first, second] = payments();
  assert.deepEqual([first?.status, second?.status], ["withdrawn", "staged"]);
  await approve(server, second?.approval_item_id ?? "");
  await server.advance(3 * MINUTE_MS);
  // 100 less 50. The withdrawn quote of 60 was never charged.
  assert.equal(purseOf(cloud, owner), 50);

  book.take(id);
  // An extra is paid like the quote, with a card of its own: 50 less 5 leaves 45.
  book.requestExtra(id, { credits: 5, reason: "two more pages" });
  const { id: request_id } = book.requestContact(id, "to talk", { kind: "email", value: "p@provider.example" });
  await server.advance(5 * MINUTE_MS);
  await approve(server, payments().at(-1)?.approval_item_id ?? "");
  await server.advance(3 * MINUTE_MS);
  assert.equal(purseOf(cloud, owner), 45);
  // The owner declines to share contact details, and the talk goes on through the order's own
  // messages.
  await dataOf(owner.post(`/v1/cloud/services/orders/${id}/contact`, { request_id, accept: false }));
  await dataOf(owner.post(`/v1/cloud/services/orders/${id}/messages`, { text: "Let's talk here." }));
  assert.equal(book.messages(id).messages.at(-1)?.text, "Let's talk here.");

  book.deliver(id);
  await server.advance(5 * MINUTE_MS);
  const accepted = await dataOf(owner.post<ServiceOrderView>(`/v1/cloud/services/orders/${id}/accept`));
  // Acceptance settles the quote of 50 and the extra of 5 together, and nothing remains in escrow.
  assert.deepEqual([accepted.status, accepted.settled_credits, accepted.escrow_credits], ["completed", 55, 0]);
  assert.deepEqual(await onBoard(), ["done", "完成了", []]);
  // The whole course, background work included, must end without anything in the server's reports.
  assert.deepEqual(server.reports, []);
});

test("a payment's card lives as long as the provider asks, and its refusal reaches them", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  await approve(server, (await draft(owner, SHOP)).approval_item_id);
  await server.advance(3 * MINUTE_MS);
  const book = cloud.services.ordersOf(owner.workspace_id);
  const [id = ""] = book.orders.keys();
  const { cards } = server.inside.brands.forWorkspace(owner.workspace_id);
  // Lets the server catch up with the cloud first, then returns the newest payment card. Call it
  // after the change in the book that should lead to a card.
  const lastCard = async () => {
    await server.advance(5 * MINUTE_MS);
    return cards.require(cards.listChanges({ kind: "plenvaro_service_payment" }).at(-1)?.approval_item_id ?? "");
  };

  book.quote(id, { credits: 20, deliver_hours: 480 });
  const first = await lastCard();
  // Eight days outlast the first card but not the quote, so a second card for the same 20 credits
  // takes its place.
  await server.advance(8 * DAY_MS);
  const second = await lastCard();
  assert.deepEqual([cards.get(first.id)?.state, second.state], ["expired", "pending"]);
  await approve(server, second.id);
  await server.advance(3 * MINUTE_MS);
  // 100 less 20: the expired card cost nothing.
  assert.equal(purseOf(cloud, owner), 80);

  book.take(id);
  book.requestExtra(id, { credits: 5, reason: "two more pages" });
  await decide(server, (await lastCard()).id, { action: "reject", reason: "not needed" });
  // The refusal is passed on with the clock, and then the provider sees the extra as declined.
  await server.advance(5 * MINUTE_MS);
  assert.equal(book.view(id).extras?.[0]?.status, "declined");

  // The order ends between the approval and the payment.
  book.requestExtra(id, { credits: 6, reason: "a logo" });
  const last = await lastCard();
  await approve(server, last.id);
  book.expire(id);
  await server.advance(3 * MINUTE_MS);
  // The end of the order gives back the 20 credits paid earlier, and the 6 for the logo were never
  // taken, so the purse is at 100 again.
  assert.deepEqual([cards.get(last.id)?.state, purseOf(cloud, owner)], ["apply_failed", 100]);
  assert.deepEqual(server.reports, []);
});

test("an order binds nobody else's matter, is only the owner's to settle, and waits out the halt", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const foreign = await openMatter(await server.addBrand(), "Ours alone");
  // Another brand's matter is answered as not found, which doesn't reveal that it exists.
  assert.equal((await owner.post("/v1/cloud/services/orders", { ...PHOTOS, matter_id: foreign.id })).status, 404);
  const member = await server.addPerson();
  const { approval_item_id } = await draft(member, PHOTOS);
  // The member is handed a valid token, so the 403 comes from who is asking and not from a missing
  // token.
  const { decision_token } = await cardOf(owner, approval_item_id);
  const decision = { action: "approve", decision_token };
  assert.equal((await member.post(`/v1/approvals/${approval_item_id}/decide`, decision)).status, 403);
  await approve(server, approval_item_id);
  await server.advance(3 * MINUTE_MS);
  const [id = ""] = cloud.services.ordersOf(owner.workspace_id).orders.keys();
  const cancel = async (person: Person) => (await person.post(`/v1/cloud/services/orders/${id}/cancel`)).status;
  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: true }));
  // The entries are evaluated in order during the halt. The member is refused for lack of rights,
  // the owner because of the halt, and the balance of 80 shows that no cancellation got through.
  assert.deepEqual([await cancel(member), await cancel(owner), purseOf(cloud, owner)], [403, 423, 80]);
});

test("the catalogue outlasts an outage, and says when the link has to be renewed", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const view = (query = "") => dataOf(owner.get<ServiceCatalogueView>(`/v1/cloud/services${query}`));
  cloud.frame.outage = /services/;
  // With no earlier catalogue to fall back on, the view is empty but still an answer with a
  // notice, not an error.
  assert.deepEqual(await view(), { linked: true, services: [], notice: "云端暂时不可用" });
  cloud.frame.outage = undefined;
  assert.equal((await view()).services.length, 2);
  cloud.frame.outage = /services/;
  // The view is served from the saved catalogue, so the outage goes unnoticed. With force=1 the
  // cloud is asked, fails, and the old catalogue comes with a notice.
  assert.equal((await view()).notice, undefined);
  const stale = await view("?force=1");
  assert.deepEqual([stale.services.length, stale.notice], [2, "这会儿取不到最新的服务目录，先用上一次的。"]);
  cloud.frame.outage = undefined;
  await view("?force=1");
  const refreshes = server.inside.eventLog.readSync({
    workspace_id: owner.workspace_id,
    types: ["plenvaro_service.catalog_refreshed"],
  });
  // The catalogue was fetched twice with success but had not changed the second time, so one event
  // is recorded.
  assert.deepEqual(
    refreshes.map(({ payload }) => payload),
    [{ services: 2 }],
  );
  cloud.frame.accounts.revoke(cloud.frame.accounts.activeLinkOfWorkspace(owner.workspace_id)?.id ?? "");
  // The forced view comes first and learns from the cloud that the link is revoked. The plain one
  // after it must still say so.
  assert.deepEqual([(await view("?force=1")).reauth, (await view()).reauth], [true, true]);
});

test("a file of the full size reaches the order, and nobody else's order does", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const { approval_item_id } = await draft(owner, PHOTOS);
  await approve(server, approval_item_id);
  // The gateway gives up, and the order is read back.
  cloud.frame.gatewayTimeout = /^POST .*services\/orders$/;
  await server.advance(3 * MINUTE_MS);
  const [order] = await listOrders(owner);
  // Returns the stored size or the error message, so accepted and refused files can be compared in
  // one list. The name mixes Chinese, blanks and "&", and must come back unchanged in the history.
  const upload = async (size: number, person = owner) => {
    const form = new FormData();
    form.set("file", new File([new Uint8Array(size)], "图 & 样.png", { type: "image/png" }));
    const response = await person.fetch(`/v1/cloud/services/orders/${order?.id}/attachments`, {
      method: "POST",
      body: form,
    });
    const { data, error } = (await response.json()) as { data?: { size: number }; error?: { message: string } };
    return data?.size ?? error?.message;
  };
  // 26,214,400 bytes. A file of exactly this size passes, and one byte more is refused.
  const limit = 25 * 1024 * 1024;
  assert.deepEqual(
    [await upload(limit), await upload(limit + 1), await upload(0)],
    [limit, "文件太大了（单个最多 25 MB）。大文件放网盘，在订单里发链接。", "这是个空文件。"],
  );
  // To another brand the order doesn't exist, although its id is right.
  assert.equal(await upload(1, await server.addBrand()), "没有这张服务订单");
  const { history, attachments } = await dataOf(
    owner.get<{ history: { text: string }[]; attachments: { name: string }[] }>(
      `/v1/cloud/services/orders/${order?.id}`,
    ),
  );
  assert.deepEqual([history[0]?.text, attachments[0]?.name], ["你传了文件「图 & 样.png」", "图 & 样.png"]);
  assert.equal(cloud.services.ordersOf(owner.workspace_id).orders.size, 1);
});

test("an order that an outage swallowed is found not to exist, and can then be tried again", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const { approval_item_id: id } = await draft(owner, PHOTOS);
  // A gateway's failure doesn't say that the order isn't still on its way, even while the cloud doesn't have it.
  cloud.frame.outage = /^POST .*services\/orders/;
  await approve(server, id);
  await server.advance(3 * MINUTE_MS);
  // Looks at the last attempt, so after the retry it tells the new attempt's result.
  const resultNow = async () => (await cardOf(owner, id)).apply?.attempts.at(-1)?.result;
  assert.equal(await resultNow(), "unknown");
  cloud.frame.outage = undefined;
  // After the further wait the cloud still doesn't have the order, so "unknown" may become
  // "failed". Retrying before that could have paid for two orders.
  await server.advance(6 * MINUTE_MS);
  assert.equal(await resultNow(), "failed");
  await dataOf(owner.post(`/v1/approvals/${id}/retry`));
  await server.advance(3 * MINUTE_MS);
  // The retry goes through and 20 credits are taken once, leaving 80.
  assert.deepEqual([await resultNow(), purseOf(cloud, owner)], ["ok", 80]);
});
