/*
 * Checks how a card's content is hashed and which language versions of it are offered. The hash
 * identifies the source text, a stored translation shows only while hash and revision both match,
 * and the mode helpers turn what is then on the card into choices for a reader's language.
 */
import assert from "node:assert/strict";
import { hash } from "node:crypto";
import { test } from "node:test";
import {
  cardAvailableContentModes,
  computeTranslationContentHash,
  resolveDeckContentMode,
} from "../../src/cards/index.ts";
import { draft } from "./fixtures.ts";

test("the content hash is the SHA-256 of the slots, however they are padded or ordered", () => {
  // Growing the body one byte at a time over 140 lengths takes the hashed input through every
  // remainder modulo SHA-256's 64-byte block, at least twice each.
  for (let length = 1; length <= 140; length++) {
    const draft_body = `${"a".repeat(length)}\n好😀"`;
    const expected = hash(
      "sha256",
      JSON.stringify([
        ["draft_body", draft_body],
        ["inbound_quote", "Q"],
      ]),
    );
    // The input differs from the expected JSON in form only: keys out of order, a trailing CRLF, a
    // lone CR for the newline and a blank slot, which has to drop out.
    assert.equal(
      computeTranslationContentHash({
        inbound_quote: "Q\r\n",
        summary: "  ",
        draft_body: draft_body.replace("\n", "\r"),
      }),
      expected,
    );
  }
});

test("a translation is shown only for the very text and revision it was made from", () => {
  const content_hash = computeTranslationContentHash({ draft_body: "Thanks" });
  const _translations = { zh: { revision: 2, content_hash, slots: { draft_body: "谢谢", other: "x" } } };
  const zh = (body: string, revision: number) => draft({ body, _translations }, { revision }).content_variants.slots.zh;
  // The stored slot `other` does not come through, although hash and revision match.
  assert.deepEqual(zh("Thanks", 2), { draft_body: "谢谢" });
  assert.equal(zh("Thanks", 3), undefined);
  assert.equal(zh("Thanks, refund follows", 2), undefined);
});

test("a card offers a language switch only where there is something to switch to", () => {
  // Expected strings are mode lists joined by spaces, so an empty one means no switch at all.
  const cases: [text: string, forChinese: string, forEnglish: string][] = [
    ["Thanks for your order.", "native original", ""],
    ["您的 Aurora 订单已经发出了", "", "native original"],
    ["Danke für Ihre Bestellung.", "native en original", "native original"],
    ["ご注文ありがとうございます", "native en original", "native original"],
    ["#1042", "", ""],
  ];
  for (const [body, ...expected] of cases) {
    assert.deepEqual(
      ["zh", "en"].map((ui) => cardAvailableContentModes(draft({ body }), ui).join(" ")),
      expected,
      body,
    );
  }
  assert.deepEqual(
    cardAvailableContentModes({ content_variants: { slots: { zh: { title: "好" } }, zh_summary: "" } }, "en"),
    [],
  );
  const english = draft({ body: "Thanks for your order." });
  // An English card offers a Chinese reader only `native` and `original`, so `en` falls back to
  // `native` just as the unknown `huh` does.
  assert.deepEqual(
    ["original", "en", "huh"].map((mode) => resolveDeckContentMode(english, mode, "zh")),
    ["original", "native", "native"],
  );
});
