/*
 * Checks the handling of Amazon mail in both directions against literal examples. Inbound, the
 * address helpers tell buyer relay addresses from Amazon's system senders, detectAmazonChannel
 * sorts a mail into a message type, and its result feeds the stored metadata and a Chinese
 * description. Outbound, evaluateAmazonOutbound judges a draft under a named profile and lists
 * violations, which buildAmazonRewriteInstruction turns into wording for a rewrite. The larger
 * tables lay small overrides over a valid default, so a row shows just what matters to it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type AmazonDraft,
  type AmazonHints,
  buildAmazonChannelMeta,
  buildAmazonRewriteInstruction,
  describeAmazonDetection,
  detectAmazonChannel,
  evaluateAmazonOutbound,
  isAmazonNotice,
  isMarketplaceRelayAddress,
  maskAmazonRelayAddress,
  systemDomainTldOf,
} from "@plenvaro/support-core/mail";

const BUYER = "q1w2e3r4t5y6u7i@marketplace.amazon.co.uk";

test("Amazon's addresses are told from those that look like them", () => {
  // The columns are the address, whether it is a relay address, and the ending of Amazon's system
  // domain. The last four rows must fail both checks: a foreign domain behind Amazon's, a hyphen
  // in place of a dot, an unknown ending, and a domain with no mailbox in front.
  const cases: [string, boolean, string | null][] = [
    [BUYER, true, null],
    ["Ann <x@eu.marketplace.amazon.de>", true, null],
    ["order-update@amazon.de", false, "de"],
    ["no-reply@notify.AMAZON.co.jp", false, "co.jp"],
    ["x@marketplace.amazon.com.evil.example", false, null],
    ["x@marketplace-amazon.com", false, null],
    ["x@amazon.evil", false, null],
    ["marketplace.amazon.com", false, null],
  ];
  for (const [address, isRelay, tld] of cases) {
    assert.deepEqual([isMarketplaceRelayAddress(address), systemDomainTldOf(address)], [isRelay, tld], address);
  }
  // Four characters stay readable and eight stars replace the remaining eleven, so the stars don't
  // show the true length. A three-letter mailbox is kept whole and still gets two stars.
  assert.equal(maskAmazonRelayAddress(BUYER), "q1w2********@marketplace.amazon.co.uk");
  assert.equal(maskAmazonRelayAddress("abc@marketplace.amazon.com"), "abc**@marketplace.amazon.com");
  assert.equal(maskAmazonRelayAddress(" "), null);
});

/**
 * The default is a mail from a buyer's relay address with nothing in it. The overrides are spread
 * last and win, so a case about a notice must replace from_email, or it would be judged as a
 * buyer's mail.
 */
function hints(over: Partial<AmazonHints>): AmazonHints {
  return {
    from_email: BUYER,
    from_name: "Ann",
    reply_to_email: null,
    subject: "",
    body_text: null,
    body_html: null,
    authentication_results: null,
    in_reply_to_message_id: null,
    ...over,
  };
}

test("an inbound mail is known by its sender, its headers and what it says", () => {
  const system = "donotreply@amazon.de";
  const order = "Order 112-1234567-7654321";
  // Several rows work as pairs. Opt-out words sent from the relay address stay a buyer_message,
  // while a fuller opt-out text from the system address is a notice. A return request counts with
  // an order number and gives undefined without one. The claim has its text in body_html alone, so
  // HTML must be read too. "Click here" is suspicious from a sender who calls himself Amazon, but
  // not from a customer who merely mentions the shop.
  const cases: [string, Partial<AmazonHints>, string | undefined][] = [
    ["a buyer", { body_text: "How tall is the lamp?" }, "buyer_message"],
    ["a buyer's answer", { body_text: "Thanks", in_reply_to_message_id: "<1@x>" }, "buyer_reply"],
    [
      "a buyer who writes like a notice",
      { body_text: "The buyer has opted out of receiving messages" },
      "buyer_message",
    ],
    [
      "an opt-out",
      { from_email: system, body_text: "The buyer has opted out of receiving unsolicited messages from sellers." },
      "buyer_opt_out",
    ],
    [
      "a bounce",
      { from_email: system, body_text: "Ihre Nachricht an den Käufer konnte nicht zugestellt werden." },
      "delivery_failure",
    ],
    ["a receipt", { from_email: system, body_text: "This is a copy of the message you sent." }, "confirmation_receipt"],
    ["a return", { from_email: system, subject: order, body_text: "Return request for your item" }, "return_request"],
    ["a return of no order", { from_email: system, body_text: "Return request for your item" }, undefined],
    ["a claim", { from_email: system, body_html: `<p>A-to-z Guarantee claim</p><b>${order}</b>` }, "a_to_z_claim"],
    ["another notice", { from_email: system, body_text: "Your weekly report is ready." }, undefined],
    [
      "Italian customer service",
      {
        from_email: "cs-reply@amazon.it",
        body_text: "Gentile venditore, il cliente ci ha contattato. Numero d'ordine 112-1234567-7654321.",
      },
      "amazon_cs_relay",
    ],
    [
      "a phisher",
      {
        from_email: "help@seller-check.example",
        from_name: "Amazon Seller Central Team",
        body_text: "Click here to verify your account, or it will be suspended.",
      },
      "phishing_suspect",
    ],
    [
      "a forged sender",
      {
        from_email: system,
        authentication_results: "mx.example; spf=fail; dkim=none; dmarc=fail header.from=amazon.de",
      },
      "phishing_suspect",
    ],
    [
      "a customer who tells of Amazon",
      { from_email: "ann@example.com", body_text: "I saw the lamp on Amazon. Can I click here to order it?" },
      undefined,
    ],
  ];
  for (const [name, over, type] of cases) {
    // The optional chaining makes undefined the expected result for mails in which nothing is
    // detected.
    assert.equal(detectAmazonChannel(hints(over))?.message_type, type, name);
  }
});

test("only a buyer's own words start the clock of the reply", () => {
  const at = "2026-05-01T08:00:00.000Z";
  // The token must end at the escaped ampersand and keep its dot and hyphen: AbC-12.3, without the
  // x parameter.
  const link = '<a href="https://sellercentral.amazon.co.uk/m?commMgrTok=AbC-12.3&amp;x=1">reply</a>';
  const buyer = detectAmazonChannel(hints({ subject: "Order 112-1234567-7654321", body_text: "Hi", body_html: link }));
  assert.ok(buyer);
  const { last_buyer_message_at, comm_mgr_tok, marketplace, relay_address } = buildAmazonChannelMeta(buyer, at);
  // GB fits both the relay address and the link, which are on amazon.co.uk.
  assert.deepEqual([last_buyer_message_at, comm_mgr_tok, marketplace, relay_address], [at, "AbC-12.3", "GB", BUYER]);
  // A stored mail has another shape than the hints above, with from.email and text. The same
  // receipt text stops being a notice once the sender is the buyer's relay address.
  const stored = {
    from: { email: "donotreply@amazon.de" },
    subject: "",
    text: "This is a copy of the message you sent.",
  };
  assert.deepEqual([isAmazonNotice(stored), isAmazonNotice({ ...stored, from: { email: BUYER } })], [true, false]);
  assert.match(describeAmazonDetection(buyer), /^买家来信（GB 站，订单 112-1234567-7654321，q1w2\*/);
  const receipt = buildAmazonChannelMeta({ ...buyer, message_type: "confirmation_receipt", comm_mgr_tok: null }, at);
  // The keys themselves must be absent; a key present with the value undefined would fail here.
  assert.deepEqual(["last_buyer_message_at" in receipt, "comm_mgr_tok" in receipt], [false, false]);
});

test("a reply to a buyer keeps to Amazon's rules", () => {
  const base: AmazonDraft = {
    to_address: BUYER,
    subject: "Re: lamp",
    body_text: "Hi Ann,\n\nthe lamp is 40 cm tall.\n\nBest regards,\nLamp House",
    is_reply_to_buyer_thread: true,
  };
  // The base draft has to pass by itself, otherwise the violations below could not be put down to
  // the overrides.
  assert.deepEqual(evaluateAmazonOutbound("amazon", base), { ok: true, send_as_plain_text: true });
  const file = (filename: string, content_type: string, size_bytes = 1) => ({ filename, content_type, size_bytes });
  // A row holds overrides, the expected codes in order, and sometimes the evidence of the first
  // violation. Three links on two hosts give two external_link entries. Dots in "Sorry.It", "3.5"
  // or "U.S.A." make no link, and order numbers, dates and a 13-digit item number make no phone
  // number. "Special offer" in body_html passes while the base text stands beside it, yet HTML is
  // still judged for centring, breaks, font sizes and insecure images. File types ignore letter
  // case and parameters, so six "a.PDF" files break just the count.
  const cases: [Partial<AmazonDraft>, string[], string?][] = [
    [{ body_text: "See https://www.amazon.co.uk/gp/your-account and sellercentral.amazon.com/x" }, []],
    [
      { body_text: "See https://shop.example/a, www.shop.com and https://shop.example/b" },
      ["external_link", "external_link"],
    ],
    [
      { body_text: "Look at lampshop.de/sale or amazon.com.evil.net" },
      ["external_link", "external_link"],
      "lampshop.de/sale",
    ],
    [{ body_text: "Sorry.It is version 3.5 of manual.pdf, e.g. for U.S.A." }, []],
    [{ subject: "Re: lamp 😀" }, ["emoji"], "😀"],
    [{ body_text: "© Lamp House™ 2026" }, []],
    [{ attachments: [file("a.gif", "image/gif")] }, ["gif", "attachment_type"], "image/gif"],
    [{ body_text: "Order 112-1234567-7654321 of 2026-05-01, item 4006381333931" }, []],
    [{ body_text: "Order 112-1234567-7654321, call +49 30 1234567" }, ["phone_number"], "+49 30 1234567"],
    [{ body_text: "Tél. 01 23 45 67 89" }, ["phone_number"]],
    [{ body_text: `Write to ${BUYER} or ann@shop.example` }, ["email_address"], "***@shop.example"],
    [{ body_text: "Use code SAVE10 for 10% off" }, ["marketing_content"], "Use code"],
    [{ body_html: "<p>special offer</p>" }, []],
    [{ body_text: "Could you leave us a 5-star review?" }, ["review_manipulation"]],
    [{ body_text: "如果满意，麻烦给个好评" }, ["review_manipulation"], "给个好评"],
    [{ body_text: "Bitte ändern Sie Ihre Bewertung." }, ["review_manipulation"]],
    [{ body_text: "Would you consider changing your 1-star rating?" }, ["review_manipulation"]],
    [{ body_text: "Thanks for your feedback on the missing screw. We refund 20% of the price." }, []],
    [{ body_text: "Profitez de -15% sur votre prochaine commande" }, ["marketing_content"]],
    [{ body_html: '<p style="text-align: center">Hi</p>' }, ["centered_text"]],
    [{ body_text: "a\n\nb" }, []],
    [{ body_text: "a\r\n \n\t\nb" }, ["excess_line_breaks"]],
    [{ body_html: "a<br><br/> <br />b" }, ["excess_line_breaks"]],
    [{ body_html: [10, 11, 12, 13].map((size) => `<i style="font-size:${size}px">a</i>`).join("") }, ["font_variety"]],
    [{ body_html: '<img src="http://m.media.amazon.com/x.png">' }, ["insecure_image"]],
    [{ attachments: [file("a.pdf", "text/html"), file("b.exe", "x/y")] }, ["attachment_type"], "a.pdf (text/html)"],
    [{ attachments: Array.from({ length: 6 }, () => file("a.PDF", "application/pdf; x=1")) }, ["attachment_count"]],
    [{ attachments: [file("a.png", "image/png", 11 * 1024 * 1024)] }, ["message_size"]],
    [{ is_reply_to_buyer_thread: false, to_address: "ann@example.com" }, ["not_a_reply", "not_relay_address"]],
  ];
  for (const [over, codes, evidence] of cases) {
    // The merge is shallow: a row that sets body_html alone still carries the base's body_text.
    const verdict = evaluateAmazonOutbound("amazon", { ...base, ...over });
    // The violations can be read only after ok is ruled out, so a passing verdict is treated as an
    // empty list.
    const violations = verdict.ok ? [] : verdict.violations;
    const name = JSON.stringify(over).slice(0, 120);
    assert.deepEqual(
      violations.map(({ code }) => code),
      codes,
      name,
    );
    if (evidence !== undefined) assert.equal(violations[0]?.evidence, evidence, name);
  }
  // An unknown profile must throw, so that a mistyped name can't pass for a draft without
  // violations.
  assert.throws(() => evaluateAmazonOutbound("ebay", base), { message: "unknown guardrail profile: ebay" });
  const instruction = buildAmazonRewriteInstruction([{ code: "emoji", detail: "禁止 emoji", evidence: "😀" }]);
  assert.match(instruction, /禁止 emoji（在「😀」）/);
});
