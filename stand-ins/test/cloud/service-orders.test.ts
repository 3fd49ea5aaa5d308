/*
 * Runs paid service orders from placing to their end against a desk whose wallet, ids and clock
 * live in memory. deskWith builds a new desk for a test and hands back helpers that bring an order
 * to a known stage: custom stops at the quote, working goes on until the provider has taken the
 * order. Money is spent when a quote is accepted or a standard order is placed, then waits in
 * escrow until a milestone is accepted, disputed or overdue. The tests compare those three sums
 * with the wallet's balance, so a credit that is lost or counted twice shows up.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { PaidService } from "@plenvaro/contracts/cloud";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { SAMPLE_SERVICES } from "../../src/cloud/services/catalogue.ts";
import { ServiceOrdersStandIn } from "../../src/cloud/services/service-orders.ts";

/**
 * Taken by position: the first sample must be the standard service with priced lines, the second
 * the one that is quoted for. Reordering the samples breaks these tests.
 */
const [PHOTOS, SHOP] = SAMPLE_SERVICES as [PaidService, PaidService];
const HALVES = [
  { id: "a", share_percent: 50 },
  { id: "b", share_percent: 50 },
];

/**
 * The wallet is a single number in this closure. spend and refund move it without checking
 * anything, so turning down an order that costs too much is left to the desk, which can ask
 * available first.
 */
function deskWith(credits: number) {
  let balance = credits;
  let ids = 0;
  const clock = { ms: Date.parse("2026-03-02T00:00:00.000Z") };
  const orders = new ServiceOrdersStandIn({
    available: () => balance,
    spend: (amount) => void (balance -= amount),
    refund: (amount) => void (balance += amount),
    newId: (prefix) => `${prefix}_${++ids}`,
    now: () => new Date(clock.ms).toISOString(),
  });
  // The price isn't known when a custom order is placed, hence expected_credits 0; the quote then
  // sets it. With the default halves a price of 100 becomes two milestones of 50.
  const custom = (price: number, milestones = HALVES) => {
    const requirements = [{ question_id: "brand", answer: "tents" }];
    const { id } = orders.place({ service: SHOP, lines: [], requirements, expected_credits: 0 });
    orders.quote(id, { credits: price, deliver_hours: 48, milestones });
    return id;
  };
  // The order of calls matters: the user accepts the quote, which pays for it, before the provider
  // takes the order and can deliver.
  const working = (price: number) => {
    const id = custom(price);
    orders.acceptQuote(id);
    orders.take(id);
    return id;
  };
  // Every reading also checks the rule that escrow, settled and refunded add up to the order's
  // total, extras included.
  const moneyOf = (id: string) => {
    const { escrow_credits, settled_credits, refunded_credits, total_credits } = orders.view(id);
    assert.equal(escrow_credits + settled_credits + refunded_credits, total_credits);
    return [escrow_credits, settled_credits, refunded_credits];
  };
  return { orders, clock, custom, working, moneyOf, balance: () => balance };
}

test("a quote is paid once, in full or not at all", () => {
  const { orders, custom, balance } = deskWith(80);
  const dear = custom(100);
  // 100 is asked and 80 is there. The refusal must leave the order quoted and the balance whole,
  // with no part payment.
  assert.throws(() => orders.acceptQuote(dear), {
    status: 402,
    details: { required: 100, available: 80 },
    message: '积分不够了：这一单要 100 积分，可用 80。去"账号与积分"里充值后再试。',
  });
  assert.deepEqual([orders.view(dear).status, balance()], ["quoted", 80]);
  // A quote without milestones gets a single one, "all", that carries the full 30.
  const id = custom(30, []);
  orders.acceptQuote(id);
  // Accepting again answers with the paid order and takes nothing more: 80 - 30 leaves 50, not 20.
  assert.equal(orders.acceptQuote(id).status, "paid");
  assert.deepEqual([balance(), orders.view(id).milestones?.map((one) => [one.id, one.credits])], [50, [["all", 30]]]);
});

test("milestones are paid out one by one, and an extra charge joins the current one", () => {
  const { orders, working, moneyOf, balance } = deskWith(100);
  const id = working(60);
  const extra = orders.requestExtra(id, { credits: 5, reason: "more pages" });
  // One extra at a time: a second can't be asked for while the first waits for its answer.
  assert.throws(() => orders.requestExtra(id, { credits: 1, reason: "again" }), /上一条追加用户还没回/);
  orders.answerExtra(id, { extra_id: extra.id, accept: true, expected_credits: 5 });
  orders.deliver(id);
  // 60 is split into 30 and 30, and the accepted extra of 5 joins the first. Accepting that
  // delivery settles 35 and leaves 30 in escrow.
  assert.deepEqual([orders.accept(id).status, moneyOf(id)], ["in_progress", [30, 35, 0]]);
  // Left unanswered on purpose. When the order completes it turns into "withdrawn" and costs
  // nothing, so 100 - 65 leaves 35.
  orders.requestExtra(id, { credits: 1, reason: "late" });
  orders.deliver(id);
  const done = orders.accept(id);
  assert.deepEqual([done.status, moneyOf(id), balance()], ["completed", [0, 65, 0], 35]);
  assert.deepEqual(
    done.extras?.map(({ status }) => status),
    ["accepted", "withdrawn"],
  );
  assert.throws(() => orders.postMessage(id, { text: "hi" }), /这一单已经结束了/);
});

test("a standard order pays for what was done and returns the rest", () => {
  const { orders, moneyOf, balance } = deskWith(100);
  const lines = [{ item_id: "photo", quantity: 10 }];
  const asked = { service: PHOTOS, lines, requirements: undefined };
  // The caller states the price it has seen. Ten photos cost 40, so 39 is refused before an order
  // is made.
  assert.throws(() => orders.place({ ...asked, expected_credits: 39 }), /价格变了/);
  const { id } = orders.place({ ...asked, expected_credits: 40 });
  orders.take(id);
  // Seven of the ten are delivered at 4 credits apiece: 28 is settled, 12 goes back, and the
  // balance is 100 - 40 + 12 = 72.
  orders.deliver(id, new Map([["photo", 7]]));
  orders.accept(id);
  assert.deepEqual([moneyOf(id), balance()], [[0, 28, 12], 72]);
  assert.throws(() => orders.postMessage(id, { text: "hi" }), /标准件没有消息串/);
  // The credits column adds up to what was really paid, 40 + 0 - 12 = 28. Settling moves no
  // credits, as they left the wallet when the order was placed.
  assert.deepEqual(
    orders.ledger.map(({ credits, quantity }) => [credits, quantity]),
    [
      [40, 40],
      [0, 28],
      [-12, 12],
    ],
  );
});

test("a dispute returns what the operations team decides, and every later milestone", () => {
  const { orders, working, moneyOf } = deskWith(1000);
  // Each order is 100 in two halves with the first one in dispute. A partial refund of 30 leaves
  // the provider 20 of that half and returns 30 + 50 = 80. Even with no_refund the second half
  // goes back, since its work hasn't been delivered.
  const cases = [
    ["partial_refund", 30, "refunded", [0, 20, 80], ["accepted", "refunded"]],
    ["full_refund", 0, "refunded", [0, 0, 100], ["refunded", "refunded"]],
    ["no_refund", 0, "completed", [0, 50, 50], ["accepted", "refunded"]],
  ] as const;
  for (const [resolution, credits, status, money, milestones] of cases) {
    const id = working(100);
    orders.deliver(id);
    // A blank reason is refused without touching the delivery, so the proper dispute that follows
    // still goes through.
    assert.throws(() => orders.dispute(id, { reason: " " }), /要写一句为什么/);
    orders.dispute(id, { reason: "not as agreed" });
    const resolved = orders.resolve(id, resolution, "looked into it", credits);
    assert.deepEqual([resolved.status, moneyOf(id)], [status, money]);
    assert.deepEqual(
      resolved.milestones?.map((one) => one.status),
      milestones,
    );
  }
});

test("deadlines accept a delivery or return what isn't paid out, and an ended order keeps nobody's contact", () => {
  const { orders, clock, working, moneyOf } = deskWith(1000);
  const id = working(100);
  const { id: request_id } = orders.requestContact(id, "to talk", { kind: "email", value: "p@provider.example" });
  // A kind that isn't offered is refused and the request stays open, which lets the next call
  // answer it. The value is trimmed when it is kept.
  assert.throws(() => orders.contact(id, { request_id, accept: true, contact: { kind: "fax", value: "1" } }), /选一种/);
  const mine = { kind: "phone", value: " 555 " };
  assert.equal(orders.contact(id, { request_id, accept: true, contact: mine }).contact?.user_contact?.value, "555");
  orders.deliver(id);
  // No timer runs here: moving the clock and reading the order again is enough for its deadlines
  // to take effect.
  clock.ms += 6 * DAY_MS;
  assert.equal(orders.list("open").orders[0]?.status, "in_progress");
  clock.ms += 3 * DAY_MS;
  assert.deepEqual(orders.list("open").orders, []);
  // Nine days after the delivery the first half is paid out, the undelivered half is returned, and
  // the user's contact has been dropped.
  const over = orders.view(id);
  assert.deepEqual([over.status, moneyOf(id), over.contact?.user_contact], ["expired", [0, 50, 50], undefined]);
  assert.deepEqual(
    over.milestones?.map((one) => one.status),
    ["accepted", "refunded"],
  );

  const other = working(10);
  // Two revisions come with the order, and each needs a delivery before it. A later delivery
  // doesn't give any back.
  for (const left of [1, 0]) {
    orders.deliver(other);
    assert.equal(orders.revise(other, { reason: "too dark" }).revisions_left, left);
  }
  orders.deliver(other);
  assert.ok(!orders.view(other).actions.includes("revise"));
  assert.throws(() => orders.revise(other, {}), /返工次数用完了/);
});
