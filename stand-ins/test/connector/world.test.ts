/*
 * Calls the actions of the in-memory shop, mailbox, mailing list and WhatsApp directly, with no
 * connector, tokens or keys in between. openWorld gives a test its own default state, and the
 * handlers change that same object, so a test can read their effects from it. The tests cover what
 * is refused, how amounts and parcels add up, and how mail is taken in, written out and searched.
 * Incoming mail takes a path of its own: asEmail sorts the raw fields, then recordInbound checks
 * and stores them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseMail } from "@plenvaro/channels/email";
import { asEmail } from "../../src/connector/index.ts";
import { actionCatalog } from "../../src/connector/world/catalogue.ts";
import { defaultState } from "../../src/connector/world/default-state.ts";
import { recordInbound } from "../../src/connector/world/mail.ts";
import { orderOf } from "../../src/connector/world/state.ts";

const NOW = "2026-03-01T08:00:00.000Z";

/**
 * Time stands still at NOW and ids count up from 1, so results can be compared exactly.
 */
function openWorld() {
  const state = defaultState(NOW);
  let ids = 0;
  const ctx = { state, now: NOW, nextId: (prefix: string) => `${prefix}_${(ids += 1)}` };
  const actions = new Map(actionCatalog().map((action) => [action.id, action]));
  // Being async, it turns an error thrown by a handler into a rejection, which assert.rejects
  // needs. An unknown action id isn't an error here: it gives undefined.
  const act = async (id: string, input: Record<string, unknown>) =>
    (await actions.get(id)?.handler(input, ctx)) as Record<string, unknown>;
  return { state, ctx, act };
}

const ADDRESS = { address: { city: "Lyon" } };

test("what the world refuses changes nothing", async () => {
  const { state, act } = openWorld();
  // A deep copy, because the handlers change the state in place and a mere reference would always
  // equal itself.
  const before = structuredClone(state);
  // Many rows sit just past a limit: 129.01 against a total of 129, 100.5 percent against 100, two
  // items for an order that has fewer. The amount "5" is refused although it reads as a number.
  const refused: [id: string, input: Record<string, unknown>, code: string, message: string][] = [
    ["shopify.refund_order", { order_id: "1001", amount: 0 }, "invalid_input", "退款金额必须为正"],
    ["shopify.refund_order", { order_id: "1004", amount: 129.01 }, "invalid_input", "退款金额超过可退余额 129"],
    ["shopify.refund_order", { order_id: "1001", amount: "5" }, "invalid_input", "amount 要是数字"],
    ["shopify.refund_order", { amount: 5 }, "invalid_input", "缺 order_id"],
    ["shopify.refund_order", { order_id: "9", amount: 5 }, "not_found", "订单不存在：9"],
    [
      "shopify.create_fulfillment",
      { order_id: "1002", carrier: "UPS", tracking_number: "T", items: 2 },
      "invalid_input",
      "这张单要发的件数超过订单本身",
    ],
    [
      "shopify.create_fulfillment",
      { order_id: "1002", carrier: "UPS", tracking_number: "T", items: -1 },
      "invalid_input",
      "发货件数必须为正",
    ],
    ["shopify.change_order_address", { order_id: "1001", ...ADDRESS }, "conflict", "已发货订单不能改地址"],
    [
      "shopify.change_product_price",
      { productId: "2001", variants: [{ price: "dear" }] },
      "invalid_input",
      "variants 里要有一个带 price 的变体",
    ],
    ["shopify.change_product_price", { productId: "2001", variants: [{ price: -1 }] }, "invalid_input", "价格必须为正"],
    ["shopify.publish_product", { id: "9" }, "not_found", "商品不存在：9"],
    ["shopify.create_discount", { code: "A", percentage: 100.5 }, "invalid_input", "折扣百分比必须在 (0, 100]"],
    ["gmail.reply_to_thread", { threadId: "thr_9", body: "Hi" }, "not_found", "线程不存在：thr_9"],
    ["gmail.get_message", { messageId: "msg_9" }, "not_found", "邮件不存在：msg_9"],
    ["gmail.send_message", { to: ["a@x.test", 5], body: "Hi" }, "invalid_input", "to 要是文字的列表"],
    ["gmail.send_message", { raw: "SGk" }, "invalid_input", "这封信没有收件人"],
    ["whatsapp.send_message", { phone_number_id: "1", to_number: "+1" }, "invalid_input", "缺 text"],
  ];
  // All rows run against the same world, so a change made by any of them shows in the comparison
  // at the end. The last argument tells which row failed.
  for (const [id, input, code, message] of refused) {
    await assert.rejects(act(id, input), { name: "StandInError", code, message }, `${id} ${JSON.stringify(input)}`);
  }
  assert.deepEqual(state, before);
});

test("an order is refunded up to its total, in amounts that binary fractions miss", async () => {
  const { state, act } = openWorld();
  // In binary, 0.2 + 0.1 is 0.30000000000000004, and 0.3 - 0.2 comes out just under 0.1. A plain
  // comparison would refuse the second refund as more than the order has left.
  Object.assign(orderOf(state, "1001"), { total_price: 0.3 });
  const part = await act("shopify.refund_order", { order_id: "1001", amount: 0.2, reason: "late" });
  assert.partialDeepStrictEqual(part, { financial_status: "partially_refunded", reason: "late", record_version: "2" });
  const rest = await act("shopify.refund_order", { order_id: "1001", amount: 0.1 });
  assert.partialDeepStrictEqual(rest, { financial_status: "refunded", refunded_amount: 0.3, reason: null });
  // Both conditions must hold, and the quotes around the address aren't part of it. The next
  // search shows that it works without them too.
  const found = await act("shopify.list_orders", { query: 'financial_status:refunded email:"ann.lee@example.com"' });
  assert.equal(found.count, 1);
  assert.equal((await act("shopify.list_orders", { query: "email:ann.lee@example.com", first: 1 })).count, 1);
});

test("a parcel is noted once, and an order is fulfilled when all of it has left", async () => {
  const { act } = openWorld();
  const send = (tracking_number: string, items?: number) =>
    act("shopify.create_fulfillment", { order_id: "1004", carrier: "UPS", tracking_number, items });
  // Nothing has left yet, so the address may still change, and that raises the record's version to
  // 2.
  assert.equal((await act("shopify.change_order_address", { order_id: "1004", ...ADDRESS })).record_version, "2");
  const first = await send("T1", 1);
  assert.equal(first.fulfillment_status, "unfulfilled");
  // The tracking number identifies the parcel. The order has two items: were T1 counted twice, it
  // would be full and T2 would be refused.
  assert.partialDeepStrictEqual(await send("T1", 1), { id: first.id, deduplicated: true });
  // 1 + 1 makes the two items of the order, so it is fulfilled, and from here on its address is
  // fixed.
  assert.equal((await send("T2", 1)).fulfillment_status, "fulfilled");
  await assert.rejects(act("shopify.change_order_address", { order_id: "1004", ...ADDRESS }), { code: "conflict" });
});

test("products, codes and audiences keep what was done to them", async () => {
  const { state, act } = openWorld();
  // The first variant with a usable price counts: the one without a price and the blank one are
  // passed over, and the text "41.5" is read as a number.
  const variants = [{}, { price: "" }, { price: "41.5" }];
  const priced = await act("shopify.change_product_price", { productId: "2001", variants });
  assert.deepEqual([priced.before, priced.after], [39, 41.5]);
  assert.partialDeepStrictEqual(await act("shopify.publish_product", { id: "2004" }), { before: "draft" });

  // 100 is the highest percentage allowed and is itself accepted.
  await act("shopify.create_discount", { code: "ALL", percentage: 100 });
  await assert.rejects(act("shopify.create_discount", { code: "ALL", percentage: 5 }), { code: "conflict" });

  const member = { segment: "vip", email: "a@x.test" };
  // Evaluated from left to right, so the second call meets a member who is already there: it says
  // false and adds no second entry.
  const added = [await act("mailing_list.add_to_segment", member), await act("mailing_list.add_to_segment", member)];
  assert.deepEqual([added.map((answer) => answer.added), state.segments.length], [[true, false], 1]);

  const template = { phone_number_id: "1", to_number: "+1", template_name: "hello" };
  await act("whatsapp.send_template", template);
  // The stored text is the template's name in brackets, then each component as JSON, joined by " |
  // ". That is why "b" keeps its quotes.
  await act("whatsapp.send_template", { ...template, components: [{ a: 1 }, "b"] });
  assert.deepEqual(
    state.whatsapp.map(({ body }) => body),
    ["[hello]", '[hello] {"a":1} | "b"'],
  );
});

test("a mail is found by its correspondent, and mail programs read it", async () => {
  const { ctx, act } = openWorld();
  // Written out as it stands, the line break would turn the rest into a Bcc header. The parsed
  // mail must show it as one subject line, with a space for the break and no bcc.
  const subject = "退货 ü\r\nBcc: all@x.test";
  const { messageId, threadId } = recordInbound(
    ctx,
    asEmail({ from: "Kim <Kim@x.test>", body: "你好\n\nKim", subject }),
  );
  const mail = await act("gmail.get_message", { messageId });
  const bytes = Buffer.from(String(mail.raw), "base64url");
  // Read with the parser the mail channel uses, so the encoding of the subject and the Chinese
  // text is checked by something other than the code that wrote it.
  const parsed = await parseMail({ uid: 1, mailbox: "INBOX", source: "", bytes }, NOW);
  assert.deepEqual(
    [parsed.from.email, parsed.subject, parsed.mime.text, parsed.mime.bcc, parsed.date, parsed.message_id],
    ["kim@x.test", "退货 ü Bcc: all@x.test", "你好\n\nKim", undefined, NOW, `<${messageId}@mail.localhost>`],
  );

  // Neither a recipient nor a subject is given: both come from the thread. The address is in lower
  // case by now, while the stored subject still has its line break.
  await act("gmail.reply_to_thread", { threadId, body: "Send it back." });
  const threadsOf = async (query: string) => (await act("gmail.list_threads", { query })).threads as object[];
  assert.partialDeepStrictEqual(await threadsOf("from:kim@x.test"), [
    { threadId, messages: [{ direction: "inbound" }, { direction: "outbound", to: ["kim@x.test"], subject }] },
  ]);
  // Part of an address isn't enough to find a thread.
  assert.deepEqual(await threadsOf("kim@x"), []);
});

test("a posted mail needs a sender and a text", () => {
  // The empty body is deliberate: it counts as a body, whereas a mail with no body field is
  // refused.
  const mail = { from: "a@x.test", body: "" };
  const { ctx } = openWorld();
  const refused: [unknown, string][] = [
    [[mail], "入站原始载荷必须是对象"],
    [{ ...mail, from: "" }, "入站邮件缺 from"],
    [{ from: "a@x.test" }, "入站邮件缺 body"],
    [{ ...mail, from: "Ann" }, "入站邮件的 from 不是邮箱地址：Ann"],
    [{ ...mail, at: "soon" }, "入站邮件的 at 不是时间：soon"],
    [{ ...mail, thread_id: "thr_9" }, "线程不存在：thr_9"],
  ];
  // asEmail runs inside the callback, so a refusal counts whether it comes from there or from
  // recordInbound.
  for (const [raw, message] of refused) {
    assert.throws(() => recordInbound(ctx, asEmail(raw)), { name: "StandInError", message });
  }
  // Optional fields of the wrong type are dropped, not refused: the 5 in the list, the numeric
  // subject and the null thread.
  assert.deepEqual(asEmail({ ...mail, to: ["b@x.test", 5, "c@x.test"], subject: 5, thread_id: null }), {
    ...mail,
    to: ["b@x.test", "c@x.test"],
  });
  // A single address given as text isn't turned into a list; the field is left out.
  assert.deepEqual(asEmail({ ...mail, to: "b@x.test" }), mail);
});
