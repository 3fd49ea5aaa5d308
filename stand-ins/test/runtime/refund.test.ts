/*
 * Follows refund requests from the customer's words to the staged change and the drafted reply.
 * Each test plays a mail against a shop whose order can be altered, then looks at the calls, the
 * proposals, the drafts or what the run says. Two outcomes are kept apart: a refund that can't be
 * given still gets a reply to the customer, whereas a run that can't decide drafts nothing and
 * says what it needs.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ToolResult } from "@plenvaro/contracts/runs";
import { asked, inWords, mailed, ORDER, play } from "./fixture.ts";

const ASK = "I want a refund for order #1001.";
/**
 * The changes apply to the order in both tools, so looking it up by number and listing the orders
 * agree; further orders show up in the list alone.
 */
const shopWith = (changes: object = {}, ...more: object[]) => ({
  "shop.get_order": (): ToolResult => ({ status: "ok", data: { ...ORDER, ...changes } }),
  "shop.list_orders": (): ToolResult => ({ status: "ok", data: { orders: [{ ...ORDER, ...changes }, ...more] } }),
  search_policies: (): ToolResult => ({ status: "ok", data: { hits: [] } }),
});
/**
 * The later key replaces the working lookup. The reason decides what follows: an order that
 * doesn't exist is answered with a reply, a shop that can't be reached ends the run without one.
 */
const failing = (reason: string) => ({
  ...shopWith(),
  "shop.get_order": (): ToolResult => ({ status: "error", reason }),
});

test("a refund within the window is proposed, and the reply names it", async () => {
  const { staged, drafts, result, called } = await play(mailed(ASK), shopWith());
  assert.equal(called[0], 'shop.get_order {"order_id":"1001"}');
  assert.partialDeepStrictEqual(staged, [{ kind: "refund", money: { amount: 59.5, currency: "USD" }, before: 0 }]);
  assert.partialDeepStrictEqual(drafts, [
    { to: ["ann@example.com"], child_change_ids: ["chg_1"], subject: "Re: My order" },
  ]);
  assert.match(drafts[0]?.body ?? "", /within 14 days[^]*9 days ago[^]*refund of 59\.5 USD/);
  assert.match(result.summary, /订单 #1001，提了一笔 59\.50 USD 的退款，起草了回信/);
  // Output is counted as a quarter of the draft's characters, rounded up, plus 2: a body of 201
  // characters makes 51 + 2 = 53.
  assert.equal(result.usage.output_tokens, Math.ceil((drafts[0]?.body.length ?? 0) / 4) + 2);
});

const NO_REFUND = {
  "a stranger's order": [mailed(ASK, "eve@example.com"), shopWith(), /couldn't find an order/],
  "an order that doesn't exist": [mailed(ASK), failing("订单不存在：1001"), /couldn't find an order/],
  "a window that has passed": [mailed(ASK), shopWith({ delivered_at: "2026-01-01T00:00:00Z" }), /time has passed/],
  "an order that was paid back": [mailed(ASK), shopWith({ refunded_amount: 59.5 }), /#1001/],
} as const;

for (const [what, [request, tools, reply]] of Object.entries(NO_REFUND)) {
  test(`no refund is proposed for ${what}, and the reply says how it stands`, async () => {
    const { staged, drafts } = await play(request, tools);
    assert.deepEqual(staged, []);
    assert.match(drafts[0]?.body ?? "", reply);
    assert.doesNotMatch(drafts[0]?.body ?? "", /refund of/);
    // Whoever writes from another address must learn neither that the order exists nor whether it
    // was paid.
    if (what.startsWith("a stranger")) assert.doesNotMatch(drafts[0]?.body ?? "", /#1001|paid/);
  });
}

test("a run that can't tell makes no card, and says what it needs", async () => {
  const other = { ...ORDER, id: "1004", name: "#1004" };
  const cases = [
    [await play(mailed("Please refund my order."), shopWith({}, other)), /#1001、#1004/],
    [await play(mailed(ASK), failing("店铺连不上")), /这一步没走通：店铺连不上。/],
    [await play(mailed(ASK), shopWith(), []), /在等你定「退款\/退货窗口」/],
    [await play(mailed(ASK), shopWith(), [inWords("看情况，先问我")]), /看情况，先问我[^]*这一封要你来回/],
    [await play(mailed("Where is my parcel?"), shopWith()), /^演示里没有这段：「邮件客服」/],
  ] as const;
  for (const [{ staged, drafts, said }, expected] of cases) {
    assert.deepEqual([staged, drafts], [[], []]);
    assert.match(said, expected);
  }
  assert.deepEqual(cases[4][0].called, []);
  // A free answer that states a number of days is enough to decide: 9 days lie within 45.
  assert.equal((await play(mailed(ASK), shopWith(), [inWords("收到后 45 天内可以退款")])).staged.length, 1);
});

test("the order that a customer names is read, in whatever language", async () => {
  const mails = [
    "Please refund order no. 1004.",
    "Ich möchte Bestellung 1004 zurückgeben und mein Geld zurück.",
    "Je voudrais être remboursée pour la commande n° 1004.",
    "Quiero la devolución del dinero del pedido 1004.",
    "Vorrei un rimborso per l'ordine 1004.",
    "订单号：1004，我要退款。",
    "注文1004を返品して返金してほしいです。",
  ];
  for (const mail of mails) {
    assert.equal((await play(mailed(mail), shopWith())).called[0], 'shop.get_order {"order_id":"1004"}', mail);
  }
});

// Both orders are in the list, but the second is already refunded, which leaves one candidate.
// With two open orders the run names both and proposes nothing.
test("of several orders, the one that can be returned is meant", async () => {
  const paidBack = { ...ORDER, id: "1004", name: "#1004", financial_status: "refunded" };
  const { staged } = await play(mailed("Please refund my order."), shopWith({}, paidBack));
  assert.deepEqual(
    staged.map(({ target }) => target.id),
    ["1001"],
  );
});

test("a colleague's word takes the run back to the customer's message, and only that", async () => {
  const after = (mail: string, text: string) => {
    const { turns = [], context = [] } = mailed(mail);
    // The colleague's turn follows the mail's, while the context stays the mail's, so the sender
    // is still known.
    return { context, turns: [...turns, ...(asked(text).turns ?? [])] };
  };
  assert.equal((await play(after(ASK, "接着做"), shopWith())).staged.length, 1);
  assert.deepEqual((await play(after(ASK, "画一张海报"), shopWith())).called, []);
  const { called } = await play(after("Please refund my order.", "给 #1004 退款"), shopWith());
  assert.equal(called[0], 'shop.get_order {"order_id":"1004"}');
});

test("a mail that names no sender gets no reply, which would reach whoever owns the order", async () => {
  // Without the context the sender's address is gone, though the text of the mail still names the
  // order.
  const { called, drafts } = await play({ ...mailed(ASK), context: [] }, shopWith());
  assert.deepEqual([called, drafts], [[], []]);
});
