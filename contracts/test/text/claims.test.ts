/*
 * Pins the text checks that look for risky statements in mail: figures, product claims,
 * attachments that are promised, payment details, and who asks for what. Each test feeds literal
 * texts to one function and compares the whole result, so wording, order and duplicates count as
 * well. The cases share no state.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  authorizationCheck,
  detectPaymentAccountChange,
  extractFigures,
  returnDateOf,
  stripAttachmentClaims,
  unsourcedClaims,
} from "@plenvaro/contracts/text";

test("figures are amounts, counts and percentages, but no dates", () => {
  // The bare year and the ISO date are dropped, and so is the small count 3. "5 %" and "5%" become
  // one entry, while 12,000 keeps its comma.
  assert.deepEqual(extractFigures("2024 年至 2025-01-31 售出 12,000 件，涨 5 %，3 款，再涨 5%"), ["12,000", "5%"]);
  // A number that looks like a year still counts when a currency stands beside it, as in $2000 and
  // 1999美元, or when it has decimals.
  assert.deepEqual(extractFigures("Founded in 2019. In 2021, $2000 or 1999美元, 2010.5 kg"), [
    "2000",
    "1999",
    "2010.5",
  ]);
});

test("efficacy claims need evidence, and medical ones a review in any case", () => {
  const text = "A treat for campers. It is waterproof! 面料抗菌，还能治疗失眠。Fully waterproof.";
  const groups = (evidence: string): string[] => unsourcedClaims(text, evidence).map(({ group }) => group);
  // Evidence that denies the property does not support it, so 不防水 leaves the waterproof claim
  // open. Groups come in a fixed order: medical is first here although its sentence comes later in
  // the text.
  assert.deepEqual(groups("本品不防水"), ["medical", "antibacterial", "waterproof"]);
  assert.deepEqual(groups("IPX7，抗菌率 99%，有临床报告"), ["medical"]);
  // Two sentences say waterproof, but the group is reported once, with the earlier sentence.
  assert.deepEqual(unsourcedClaims(text, "抑菌").at(-1), {
    group: "waterproof",
    label: "防水",
    sentence: "It is waterproof!",
  });
});

test("sentences that claim an attachment are removed, and nothing else", () => {
  assert.deepEqual(
    stripAttachmentClaims(
      "Hi,\n\n\nIt is $19.99. Please find our catalog attached. Bye.\n报价单请见附件。\nAnn\n\nI've attached it.",
    ),
    {
      text: "Hi,\n\nIt is $19.99. Bye.\nAnn",
      removed: ["Please find our catalog attached.", "报价单请见附件。", "I've attached it."],
    },
  );
  // With nothing to remove, the text comes back unchanged, including the outer blanks and the
  // triple line break that the case above collapses.
  const honest =
    " Could you attach a photo?  \n\n\nThe strap is attached to the bag. I couldn't see the attachment.\n请您附上照片。\n";
  assert.deepEqual(stripAttachmentClaims(honest), { text: honest, removed: [] });
});

test("a change of the account to pay into is noticed", () => {
  const cases: [string, string[], boolean][] = [
    ["Please use our NEW bank\naccount.", ["new bank account"], false],
    ["我司收款账户已变更", ["收款账户已变更"], false],
    ["Pay to IBAN DE89 3704 0044 0532 0130 00 instead.", ["账户信息 + 更换字眼"], true],
    ["货款请改到工商银行 6222021234567890", ["账户信息 + 更换字眼"], true],
    ["Please send the payment to our new account.", ["payment to our new account"], false],
    ["I bought a new power bank, order 123456789.", [], false],
    ["Bank: HSBC, account no. 12345678", [], true],
    ["I changed my account email, order 123456789.", [], false],
  ];
  for (const [text, phrases, details] of cases) {
    // A hit depends on the phrases alone: the HSBC row has account details but no wording of a
    // change, so it is no hit.
    assert.deepEqual(
      detectPaymentAccountChange(text),
      { hit: phrases.length > 0, phrases, has_account_details: details },
      text,
    );
  }
});

test("only an order's owner may ask for its refund", () => {
  const ann = { type: "customer", id: "ann" };
  // Two empty ids are equal, yet they must not pass as the same known customer.
  const nobody = { type: "customer", id: "" };
  const cases = [
    ["note", undefined, undefined, undefined],
    ["refund", ann, { ...ann }, undefined],
    ["reship", undefined, ann, "target owner unknown; verify manually"],
    ["refund", nobody, nobody, "target owner unknown; verify manually"],
    ["address_change", ann, undefined, "requester not resolved to a known customer"],
    ["refund", ann, { ...ann, id: "bob" }, "requester customer:bob is not the owner customer:ann"],
  ] as const;
  for (const [kind, target_owner, resolved, reason] of cases) {
    assert.deepEqual(
      authorizationCheck({ kind, target_owner, requester: { resolved } }),
      reason ? { ok: false, reason } : { ok: true },
    );
  }
});

test("the return date is the next such day, or yesterday", () => {
  // Seen from 28 December 2026, December 27 is yesterday and stays in 2026, while December 26
  // moves to 2027. An impossible ISO date is skipped and the search goes on, but February 30 rolls
  // over to March 2.
  const cases = [
    ["Back on 2027-01-04, not January 9", "2027-01-04"],
    ["Back on 2026-13-45", undefined],
    ["Ticket 2026-02-30, back JANUARY 3rd", "2027-01-03"],
    ["until December 27", "2026-12-27"],
    ["until December 26", "2027-12-26"],
    ["until February 30", "2027-03-02"],
    ["back in January 2027", undefined],
  ] as const;
  for (const [text, date] of cases) assert.equal(returnDateOf(text, "2026-12-28T18:30:00Z"), date, text);
});
