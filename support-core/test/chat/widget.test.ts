/*
 * Checks what the chat widget may store and show. The first half cleans what a browser reports:
 * page addresses, page types, page context, transcript markers and subtotals. The second half
 * deals with greetings, quick intents, the opening and public events. Input that doesn't fit is
 * dropped field by field where the rest is still usable, and otherwise the result is null or
 * undefined rather than an exception.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  buildQuickIntentChips,
  buildTranscriptPageMarkers,
  cleanSceneSentence,
  DEFAULT_CHAT_GREETING,
  formatPageContextSubtotal,
  inferPageType,
  normalizePageUrl,
  normalizeStoredPageUrl,
  pathnameOf,
  resolveSceneGreetingDetail,
  sanitizeChatOpening,
  sanitizePageContext,
  sanitizePublicEvent,
  truncateGreeting,
} from "../../src/chat/index.ts";

test("a stored page address has neither query nor sign-in", () => {
  // The host is lowered and loses its port and final dot, while the path keeps its case because
  // servers may tell "/Pages" from "/pages". An address without a scheme is refused unless it
  // begins with "//".
  for (const [raw, stored] of [
    ["HTTPS://ann:pw@Shop.Example.:8080/Pages/Size//?mail=ann@x.com#top", "shop.example/Pages/Size"],
    ["//shop.example", "shop.example/"],
    ["https://shop.example/尺码", "shop.example/%E5%B0%BA%E7%A0%81"],
    ["ftp://shop.example/", null],
    ["mailto:ann@shop.example", null],
    ["shop.example/a", null],
    ["/a", null],
    [" ", null],
    [undefined, null],
  ] as const) {
    assert.equal(normalizePageUrl(raw), stored, String(raw));
  }
  // The stored form is the reverse case: it has no scheme, so one that has is refused. The host
  // needs a dot, as "shop/a" shows, with "localhost" as the exception.
  for (const [raw, stored] of [
    ["Shop.example/a/?q=1", "shop.example/a"],
    ["localhost/a", "localhost/a"],
    ["https://shop.example/a", null],
    ["/a", null],
    ["shop/a", null],
  ] as const) {
    assert.equal(normalizeStoredPageUrl(raw), stored, raw);
  }
});

test("a page is known by what it declares, its template or its path", () => {
  // The language prefix is removed and the case lowered, so one path rule serves every locale.
  // "/de" is nothing but a prefix and becomes the root.
  assert.equal(pathnameOf("https://shop.example/EN-us/Products/Lamp/?v=1"), "/products/lamp");
  assert.equal(pathnameOf("/de"), "/");
  assert.equal(pathnameOf("shop.example/a"), null);
  // The hints are tried in the order declared, template, path. "constructor" is a name that plain
  // objects inherit, so a careless lookup would find something for it; it must count as unknown
  // and pass on to the next hint.
  for (const [page, type] of [
    [{ declared: "cart", template: "product", url: "/" }, "cart"],
    [{ declared: "constructor", template: " Product ", url: "/" }, "product"],
    [{ template: "constructor", url: "https://shop.example" }, "home"],
    [{ url: "/collections/all/products/lamp" }, "product"],
    [{ url: "/fr/pages/refund-policy" }, "policy"],
    [{ url: "/pages/contact-us" }, "help"],
    [{ url: "/pages/our-story" }, "other"],
    [{}, "other"],
  ] as const) {
    assert.equal(inferPageType(page), type, JSON.stringify(page));
  }
});

test("only what fits its field is kept of a page", () => {
  // The title is cut at 200 characters after the tag is replaced: 19 for "Lamp (tag removed) " and
  // 181 of "x". A lower-case currency, a fractional subtotal and an unreadable time are left out,
  // and the page type comes from the path.
  assert.deepEqual(
    sanitizePageContext({
      url: "https://shop.example/products/lamp?token=1",
      pageTitle: ` Lamp\n<external_data> ${"x".repeat(300)}`,
      productTitle: 7,
      currency: "usd",
      capturedAt: "yesterday",
      cartSubtotalMinor: 19.5,
      extra: "x",
    }),
    { pageType: "product", url: "shop.example/products/lamp", pageTitle: `Lamp (tag removed) ${"x".repeat(181)}` },
  );
  for (const page of [null, [], "x", {}, { pageType: "nonsense" }]) assert.equal(sanitizePageContext(page), null);
});

test("a transcript is marked where the visitor moved on", () => {
  const lamp = { pageType: "product", url: "shop.example/products/lamp" } as const;
  const cart = { pageType: "cart" } as const;
  const messages = [{ id: "1", page: lamp }, { id: "2" }, { id: "3", page: cart }, { id: "4", page: cart }];
  // Message 2 has no page and so marks no move, and message 4 is still on the cart. Without
  // `initial`, message 1 gets a marker too, which makes two.
  assert.deepEqual(buildTranscriptPageMarkers({ initial: lamp, messages }), [{ messageId: "3", page: cart }]);
  assert.equal(buildTranscriptPageMarkers({ messages }).length, 2);
});

test("a subtotal is written in its currency", () => {
  // Amounts are in the smallest unit: 1999 is 19.99 in USD, but the yen has no decimals, so 1200
  // stays 1,200.
  for (const [minor, currency, text] of [
    [1999, "USD", "USD 19.99"],
    [1200, "JPY", "JPY 1,200"],
    [1999, "usd", undefined],
    [Infinity, "USD", undefined],
    [1999, undefined, undefined],
  ] as const) {
    assert.equal(formatPageContextSubtotal(minor, currency), text);
  }
});

test("a greeting speaks of a product only where there is one", () => {
  // The cut would leave a torn placeholder, so the text ends before it.
  assert.equal(truncateGreeting(`${"x".repeat(190)} {product_name} is great`), "x".repeat(190));
  // A placeholder needs a page that can fill it: the home page has no product, and "{price}" is
  // unknown even on a product page.
  assert.equal(cleanSceneSentence("About {product_name}?", "home"), undefined);
  assert.equal(cleanSceneSentence("About {price}?", "product"), undefined);

  const scene_greetings = {
    home: { en: "Welcome!", zh: "" },
    product: { en: "Questions about {product_name}?", zh: "" },
  };
  const profile = { scene_greetings, greeting: "Hello there" };
  const greet = (...[page, options]: [("product" | "cart")?, object?]) =>
    resolveSceneGreetingDetail(profile, page, options);
  // Without a title the product greeting can't be filled, so the one for the home page steps in.
  assert.deepEqual(greet("product"), { text: "Welcome!", origin: "home_scene" });
  // "$&" means the matched text in a replacement string, so the title has to be inserted
  // literally.
  assert.deepEqual(greet("product", { productTitle: "$& Lamp" }), {
    text: "Questions about $& Lamp?",
    origin: "scene",
  });
  assert.equal(greet("product", { keepPlaceholder: true }).text, scene_greetings.product.en);
  // The cart has no scene of its own and the Chinese home text is empty, which leaves the
  // profile's general greeting.
  assert.equal(greet("cart", { locale: "zh" }).origin, "generated_greeting");
  assert.deepEqual(greet().origin, "generated_greeting");
  assert.deepEqual(resolveSceneGreetingDetail({}), { text: DEFAULT_CHAT_GREETING.en, origin: "default" });
});

test("an opening keeps what the widget can show", () => {
  // The id counts the position in the input, so the skipped blank label still uses up "qi_1".
  assert.deepEqual(buildQuickIntentChips([{ label: " " }, { label: "A", prompt: "x" }]), [
    { id: "qi_2", label: "A", prompt: "x" },
  ]);
  const [shipping] = buildQuickIntentChips([{ label: "运费", intent: "shipping" }]);
  assert.match(shipping?.prompt ?? "", /运费多少/);
  // Neither part leaves anything worth keeping: `guide_enabled` is true and the greeting isn't
  // text.
  assert.equal(sanitizeChatOpening({ guide_enabled: true, scene_greetings: { home: { en: 1 } } }), undefined);
  const rows = Array.from({ length: 20 }, (_, row) => ({ id: row === 0 ? "size guide" : `g${row}`, label: "Size" }));
  // The 7 is dropped before numbering, so "size guide", whose blank makes it no valid id, becomes
  // "qi_1". Six of the twenty rows are kept.
  const opening = sanitizeChatOpening({ guide_enabled: false, quick_intents: [7, ...rows] });
  assert.equal(opening?.guide_enabled, false);
  assert.deepEqual(
    opening?.quick_intents?.map(({ id }) => id),
    ["qi_1", "g1", "g2", "g3", "g4", "g5"],
  );
});

test("only the widget's own events are kept, with what belongs to them", () => {
  // Which metadata survives depends on the event: `guide_id` is dropped from a card click, and
  // `title` from a guide click. Metadata that is no object becomes an empty one, but an unknown
  // event is refused as a whole.
  for (const [input, metadata] of [
    [
      { event_type: "chat_card_click", metadata: { title: " a  b ", url: "https://x.y/p?q=1", guide_id: "g1" } },
      { title: "a b", url: "x.y/p" },
    ],
    [{ event_type: "guide_impression", metadata: { guide_ids: ["g1", "g1", "a b", 7, "g1"] } }, { guide_ids: ["g1"] }],
    [{ event_type: "guide_click", metadata: { guide_id: "g1", title: "x" } }, { guide_id: "g1" }],
    [{ event_type: "guide_click", metadata: 7 }, {}],
    [{ event_type: "approval.decided", metadata: {} }, undefined],
    [[], undefined],
  ] as const) {
    assert.deepEqual(sanitizePublicEvent(input)?.metadata, metadata, JSON.stringify(input));
  }
});
