/*
 * Follows a merchant's site on its way to knowledge candidates: the address is normalized, links
 * and sitemap entries are narrowed to pages worth reading, the found pages are put in order, and a
 * JSON reply about a page is parsed into items that become candidates. Each step is checked alone
 * on literal input, with the whole result compared.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  normalizeSiteUrl,
  parseSiteItems,
  planSitePages,
  sameSiteLinks,
  siteCandidate,
  sitemapLocs,
} from "../../src/learning/index.ts";

const SHOP = "https://shop.example";

test("a site's address gets a scheme, and only the web's", () => {
  for (const [written, address] of [
    [" shop.example#top ", `${SHOP}/`],
    ["HTTP://shop.example", "http://shop.example/"],
    ["ftp://shop.example", undefined],
    ["mailto:ann@shop.example", undefined],
    ["", undefined],
    ["http://", undefined],
  ] as const) {
    assert.equal(normalizeSiteUrl(written), address, written);
  }
});

test("links stay on the site and lead to pages that answer something", () => {
  // Links a and b differ in fragment, quotes and letter case but must come out as one. The entity
  // in g has to be decoded, and the address in i, which can't be parsed, is skipped without an
  // exception.
  const html = `<a href="/pages/returns#top">a</a><a class=x HREF = '/pages/returns'>b</a><a href="#x">c</a>
    <a href="/help/manual.pdf">d</a><a href="https://other.example/help">e</a><a href="/team">f</a>
    <a href="/faq?a=1&amp;b=2">g</a><a href="/">h</a><a href="http://[">i</a>`;
  assert.deepEqual(sameSiteLinks(html, `${SHOP}/`), [`${SHOP}/pages/returns`, `${SHOP}/faq?a=1&b=2`]);
  // The /team link dropped on the main shop is kept here, so the host decides which paths count.
  assert.deepEqual(sameSiteLinks('<a href="/team">f</a>', "https://help.shop.example/"), [
    "https://help.shop.example/team",
  ]);
  assert.deepEqual(sameSiteLinks(html, "shop"), []);
});

test("a sitemap lists pages and further sitemaps of its own site", () => {
  const xml = `<loc> ${SHOP}/faq?a=1&amp;b=2 </loc><LOC>${SHOP}/products.xml.gz</LOC><loc>${SHOP}/team</loc>
    <loc>https://other.example/faq</loc><loc>${SHOP}/a b</loc>`;
  assert.deepEqual(sitemapLocs(xml, SHOP), { pages: [`${SHOP}/faq?a=1&b=2`], sitemaps: [`${SHOP}/products.xml.gz`] });
  assert.deepEqual(sitemapLocs(xml, ""), { pages: [], sitemaps: [] });
});

test("policies are read first and products last", () => {
  const found = ["/products/lamp", "/pages/story", "/pages/contact", "/policies/refund-policy", "/", "/pages/story"];
  const plan = planSitePages(
    `${SHOP}/`,
    found.map((path) => SHOP + path),
  );
  assert.deepEqual(
    plan.map((url) => url.slice(SHOP.length)),
    ["/", "/policies/refund-policy", "/pages/contact", "/pages/story", "/products/lamp"],
  );
  // With 0 as the third argument the start address is still returned, exactly as written.
  assert.deepEqual(planSitePages(SHOP, found, 0), [SHOP]);
});

test("a page's answers become candidates that name the page", () => {
  const item = {
    question: "Can I return it?",
    answer: "Yes, unused.",
    category: "Returns",
    stage: "x",
    confidence: 95,
  };
  const items = parseSiteItems(
    JSON.stringify({ items: [7, { ...item, answer: "Not mentioned" }, { question: "x" }, ...Array(20).fill(item)] }),
  );
  // Of 23 entries the first 20 are taken before the three unusable ones are dropped: 20 - 3 = 17.
  // Filtering first would leave 20.
  assert.equal(items.length, 17);
  const [first] = items;
  assert.ok(first);
  const [page, at] = [`${SHOP}/policies/returns`, "2026-10-17T10:00:00.000Z"];
  const candidate = siteCandidate(first, page, at);
  assert.deepEqual(
    [candidate?.category, candidate?.confidence, candidate?.stage, candidate?.provenance],
    ["returns_refunds", 0.7, "both", { source: "web", ref: page, quote: "Yes, unused.", at }],
  );
  // The same 95 becomes 0.95 here but 0.7 on the policy page.
  assert.equal(siteCandidate(first, `${SHOP}/faq`, at)?.confidence, 0.95);
});
