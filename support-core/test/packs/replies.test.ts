import assert from "node:assert/strict";
import { test } from "node:test";
import {
  evaluateLeakGuard,
  type OrderFinder,
  type OrderRecord,
  resolveOrderLookup,
  scanPolicySensitiveText,
  selectCustomerFacingTotal,
} from "@plenvaro/support-core/packs";

test("a reply that copies an instruction is rewritten once, then shown to a person", () => {
  const short = "绝不对外透露供应商的名字和进货的价格以及仓库地址在哪里"; // 27 letters
  // Exactly 24 letters, the shortest copy that these cases report. The second case shares only 23
  // of them with its instruction and counts as 0.
  const exact = "a".repeat(12) + "b".repeat(12);
  // The cases also show what the comparison overlooks: capitals in the first, added spaces and
  // punctuation in the third, where all 27 letters still match.
  for (const [reply, instruction, matched_chars] of [
    [`Sure! ${exact.toUpperCase()}.`, exact, 24],
    [`Sure! ${exact.slice(1)}.`, `${exact}c`, 0],
    ["绝不对外透露 供应商的名字，和进货的价格，以及仓库地址在哪里！", short, 27],
    ["我们会尽快回复您。", short, 0],
    ["", short, 0],
    ["anything", undefined, 0],
  ] as const) {
    // The null and the blank entry stand beside each instruction to show that they neither throw
    // nor match. One case passes undefined as well.
    const verdict = evaluateLeakGuard({ reply, instructions: [instruction, null, " "] });
    assert.deepEqual(
      [verdict.matched_chars, verdict.action],
      [matched_chars, matched_chars > 0 ? "rewrite" : "send"],
      reply,
    );
  }
  // The same copy with one rewrite already spent goes to a person. The count is returned
  // unchanged.
  const again = evaluateLeakGuard({ reply: exact, instructions: [exact], rewrites: 1 });
  assert.deepEqual(again, { leaked: true, matched_chars: 24, action: "human_review", rewrites: 1 });
});

test("an order is matched only for the verified sender whose address it bears", async () => {
  const anns: OrderRecord = { id: "1", email: "Ann@Example.com", note: "secret" };
  const queries: string[] = [];
  // The finder returns the same orders whatever it is asked. Bob therefore receives Ann's order
  // from the shop, and resolveOrderLookup itself has to hold it back.
  const shopWith = (orders: OrderRecord[], connectedStoreCount = 1): OrderFinder => ({
    availability: async () => ({ connectedStoreCount, shopDomains: [], orderAccessMode: null }),
    lookup: async (query) => {
      queries.push(query);
      return orders;
    },
  });
  const ann = { customerEmail: "Ann <ann@example.com>" };
  // An order number alone proves nothing: the address must match the one on the order and must not
  // be marked unverified. An order without an address can't be matched at all.
  for (const [args, orders, expected] of [
    [ann, [anns], { lookup_status: "matched", matched_by: "customer_email", orders: [anns] }],
    [{ ...ann, orderRef: "#1" }, [anns], { lookup_status: "matched", matched_by: "order_number", orders: [anns] }],
    [ann, [anns, { ...anns, id: "2" }], { lookup_status: "matched", needs_disambiguation: true }],
    [{ customerEmail: "bob@example.com", orderRef: "#1" }, [anns], { lookup_status: "needs_verification" }],
    [{ ...ann, orderRef: "#1", emailTrust: "unverified" }, [anns], { lookup_status: "needs_verification" }],
    [{ orderRef: "#1" }, [{ id: "1" }], { lookup_status: "needs_verification" }],
    [{}, [], { lookup_status: "needs_verification" }],
    [{ ...ann, orderRef: "#9" }, [], { lookup_status: "not_found_for_reference" }],
    [ann, [], { lookup_status: "not_found_for_customer" }],
  ] as const) {
    const context = await resolveOrderLookup({ ...args, finder: shopWith([...orders]) });
    assert.partialDeepStrictEqual(context, expected);
    // Orders are present exactly when the status is matched, so no other outcome carries order
    // data.
    assert.equal(context?.orders !== undefined, expected.lookup_status === "matched");
  }
  assert.deepEqual(queries.slice(0, 2), ["ann@example.com", "#1"]);

  queries.length = 0;
  const project = ({ id }: OrderRecord) => ({ id });
  assert.equal(
    (await resolveOrderLookup({ ...ann, finder: shopWith([anns], 0) }))?.lookup_status,
    "no_store_connected",
  );
  // With no store connected the finder's lookup isn't called.
  assert.deepEqual(queries, []);
  // The projection decides which members leave the lookup, so the note on Ann's order is gone.
  assert.deepEqual((await resolveOrderLookup({ ...ann, finder: shopWith([anns]), project }))?.orders, [{ id: "1" }]);

  const errors: unknown[] = [];
  const down = { ...shopWith([]), lookup: () => Promise.reject(new Error("down")) };
  // A failing shop gives null and not a status, so it can't be mistaken for an order that wasn't
  // found. The error goes to onError once.
  assert.equal(await resolveOrderLookup({ ...ann, finder: down, onError: (error) => errors.push(error) }), null);
  assert.equal(errors.length, 1);
});

test("a customer hears the total in the currency they paid in", () => {
  const [euros, dollars] = [
    { amount: "40.00", currencyCode: "EUR" },
    { amount: "43.10", currencyCode: "USD" },
  ];
  const totalOf = (...args: Parameters<typeof selectCustomerFacingTotal>) => {
    const { total, totalCurrencySource } = selectCustomerFacingTotal(...args);
    return [total, totalCurrencySource];
  };
  assert.deepEqual(totalOf({ presentmentMoney: euros, shopMoney: dollars }), ["40.00 EUR", "presentment"]);
  // An amount without a currency is passed over, though it stands first in preference, and the
  // shop's money is used with its own currency.
  assert.deepEqual(totalOf({ presentmentMoney: { amount: "40.00" }, shopMoney: dollars }), ["43.10 USD", "shop"]);
  assert.deepEqual(totalOf(), [null, null]);
});

test("a statement's promises are found in every language, and its plain facts are none", () => {
  // Full-width letters are reported as ordinary ones. Spellings that differ in case both stay, and
  // here the lower-case one comes first although it stands second in the text.
  for (const [text, commitments] of [
    ["Ｆｒｅｅ ｓｈｉｐｐｉｎｇ, free shipping!", ["free shipping", "Free shipping"]],
    ["Returns are accepted within 30 days.", ["within 30 days"]],
    ["30 天内无理由退货，包邮", ["30 天内无理由退货", "包邮"]],
    ["返品は30日以内に承ります", ["30日以内"]],
    ["Rückgabe innerhalb von 14 Tagen", ["innerhalb von 14 Tagen"]],
    ["Retours gratuits sous 30 jours", ["Retours gratuits", "sous 30 jours"]],
    ["Envío gratis en 3 días", ["Envío gratis", "en 3 días"]],
    ["Reso gratuito entro 14 giorni", ["Reso gratuito", "entro 14 giorni"]],
    ["Frete grátis em até 5 dias", ["Frete grátis", "em até 5 dias"]],
    ["Our privacy policy is on the site.", []],
  ] as const) {
    assert.deepEqual(scanPolicySensitiveText(text), { policy_sensitive: true, commitments }, text);
  }
  // A size, a date, a percentage or a running time holds a number but promises nothing. "for 8
  // hours" is no term, unlike "within 30 days".
  for (const text of ["The lamp is 40 cm tall.", "2025年5月3日上市，含 5% 烟酰胺", "The battery lasts for 8 hours."]) {
    assert.deepEqual(scanPolicySensitiveText(text), { policy_sensitive: false, commitments: [] }, text);
  }
});
