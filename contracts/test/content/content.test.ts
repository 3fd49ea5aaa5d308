/*
 * Checks how shipped and provided content is read: tables, the help index and its articles,
 * versions, and summaries of official updates. Built-in tables and their providers are registered
 * in state that the module keeps, so the tests use distinct table names and take their providers
 * out again. Outside data is mostly normalised or dropped piece by piece, whereas registering a
 * bad built-in table throws. The last test runs the readers of outside values on junk.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as content from "@plenvaro/contracts/content";
import { assertSurvivesJunk } from "../junk.ts";

const SITE = "https://docs.example";
/**
 * A valid item with relative addresses and an upper-case hash, so the index test can see both
 * normalised. Each faulty variant overrides one field, which leaves that field as the only cause
 * of a refusal.
 */
const ITEM = {
  kind: "guide",
  slug: "mail",
  lang: "zh",
  title: "邮件",
  url: "/docs/mail/",
  md: "docs/mail.md",
  hash: "A".repeat(64),
};

test("a built-in table needs a name and distinct ids", () => {
  assert.equal(content.contentTableProblem({}), "rows 不是数组");
  // Rows are counted from 1 in the message, and an id of only spaces counts as missing.
  assert.equal(content.contentTableProblem([{ id: "a" }, { id: " " }]), "第 2 行没有 id");
  assert.throws(() => content.builtinContentTable({ table: " ", rows: [] }), { message: "内容表缺 table 名" });
  const twice = { table: "twice", rows: [{ id: "a" }, { id: "a" }] };
  assert.throws(() => content.builtinContentTable(twice), { message: "内容表 twice：id 重名：a" });
  // The table that threw must not stay registered, not even in part.
  assert.equal(content.builtinContentTableRows("twice"), undefined);
});

test("a brand reads the first sound answer of a provider, until that provider leaves", () => {
  const file = content.builtinContentTable({ table: "words", rows: [{ id: "shipped" }] });
  // For ws1 the first three fail in turn: one throws, one repeats an id, and one has a row that
  // the reader's accepts check refuses. A single bad row discards the whole answer. The error from
  // assert.fail has to be swallowed by the read, or this test would fail.
  const providers: content.ContentTableProvider[] = [
    () => assert.fail("its store is closed"),
    () => [{ id: "a" }, { id: "a" }],
    () => [{ id: "b", word: "b" }, { id: "no word" }],
    (table, brand) => (table === "words" && brand === "ws1" ? [{ id: "own", word: "c" }] : undefined),
  ];
  const removers = providers.map(content.addContentTableProvider);
  const read = (brand: string) =>
    content.readContentTable(file, { brand, accepts: (row) => "word" in (row as object) });
  assert.deepEqual(read("ws1"), [{ id: "own", word: "c" }]);
  // No provider answers for ws2, so the shipped rows come back as the very same array. They have
  // no "word", which shows that the accepts check isn't applied to them.
  assert.equal(read("ws2"), content.builtinContentTableRows("words"));
  // The providers would otherwise stay registered for later reads in this process.
  for (const remove of removers) remove();
  assert.equal(read("ws1"), file.rows);
});

test("a help index keeps the items that stay on the site and name no other file", () => {
  // The hash is 64 characters long, so its length alone doesn't give it away. The second https
  // address starts with the text of SITE but has another host. The blob address and the one with a
  // user name both have the site's origin, so comparing origins isn't enough. "constructor" would
  // be found by a plain lookup on an object.
  const bad = [
    { hash: `../${"a".repeat(61)}` },
    { md: "//other.example/a.md" },
    { md: "https://docs.example.other.example/a.md" },
    { md: "http://docs.example/a.md" },
    { md: "blob:https://docs.example/a" },
    { url: "https://user@docs.example/" },
    { slug: "../mail" },
    { kind: "constructor" },
  ];
  // The one good item shows what is kept: the number among the tags goes, the order 0 stays
  // although it is falsy, and the numeric group is dropped.
  const items = [...bad.map((fault) => ({ ...ITEM, ...fault })), { ...ITEM, tags: ["a", 1], order: 0, group: 3 }];
  const index = content.parseHelpIndex({ schema: 1, generated_at: "now", release: "", items }, SITE);
  const resolved = { url: `${SITE}/docs/mail/`, md: `${SITE}/docs/mail.md`, hash: "a".repeat(64) };
  assert.deepEqual(index, {
    schema: 1,
    generated_at: "now",
    items: [{ ...ITEM, ...resolved, description: "", tags: ["a"], order: 0 }],
  });
  // Addresses that are already absolute must pass again, because the parsed result can be stored
  // and read back.
  assert.deepEqual(content.parseHelpIndex(index, SITE), index, "the cached copy reads the same");
  // A fault in the header refuses the whole index, unlike a faulty item, which is only left out.
  assert.equal(content.parseHelpIndex({ ...index, generated_at: 1 }, SITE), undefined);
  assert.equal(content.parseHelpIndex({ ...index, schema: 2 }, SITE), undefined);
});

test("front matter is split from the body", () => {
  // Holds a byte order mark, Windows line ends, a repeated key whose later value wins, a line
  // without a colon, and a closing fence followed by blanks. Quotes that don't pair stay in the
  // value, and a later --- belongs to the body.
  const article =
    "\uFEFF---\r\ntitle: x\r\n title: 'Hello' \r\nno colon\r\ntags: [a, 'b', ]\r\nodd: \"a'\r\n--- \t\r\nBody\n---\n";
  assert.deepEqual(content.splitHelpFrontmatter(article), {
    data: { title: "Hello", tags: ["a", "b"], odd: "\"a'" },
    body: "Body\n---\n",
  });
  // No closing fence, nothing between the fences, four dashes, or a fence below the first line:
  // each text comes back whole as body.
  for (const body of ["---\na: b\n", "---\n---\n", "---\na: b\n----\n", "\n---\na: b\n---"]) {
    assert.deepEqual(content.splitHelpFrontmatter(body), { data: {}, body });
  }
  // The value is a list because assigning a string to __proto__ does nothing, while assigning an
  // array would replace the object's prototype.
  assert.equal(Object.getPrototypeOf(content.splitHelpFrontmatter("---\n__proto__: [a]\n---").data), Object.prototype);
});

test("versions have one order", () => {
  // Numeric parts compare as numbers, so beta.9 comes before beta.10 and 1.9.9 before 1.10.0. A
  // capital V isn't read as a version and sorts below the rest, whereas a small v is accepted
  // further down.
  const ascending =
    "V1.0 1.0.0-2a 1.0.0-2b 1.0.0-alpha 1.0.0-beta 1.0.0-beta.01 1.0.0-beta.1 1.0.0-beta.9 1.0.0-beta.10 1.0.0 1.9.9 1.10.0".split(
      " ",
    );
  // Compares each version with all twelve, itself included, so both directions of a pair must
  // agree and the result must be exactly -1, 0 or 1.
  for (const [i, a] of ascending.entries()) {
    for (const [j, b] of ascending.entries())
      assert.equal(content.compareHelpVersion(a, b), Math.sign(i - j), `${a} ${b}`);
  }
  assert.equal(content.compareHelpVersion(" v1.2", "1.2.0"), 0);
  // A missing requirement is met by any app, but one that can't be read, such as "next", counts as
  // needing a newer app.
  const needsNewer = [undefined, "1.2", "1.2.1", "next"].map((requires) =>
    content.helpNeedsNewerApp(requires, "1.2.0"),
  );
  assert.deepEqual(needsNewer, [false, false, true, true]);
});

test("a request's positions are a list, no filter, or bad", () => {
  const tooMany = Array.from({ length: content.OFFICIAL_CONTENT_SUMMARY_MAX_POSITIONS + 1 }, (_, n) => n).join();
  // undefined means no filter and null means a bad request. One bad id spoils the whole list, as
  // "B" does in "a,B"; empty parts and repeats are merely dropped.
  const queries = [" a, a,, b ", ",,", undefined, "a,B", "a".repeat(65), tooMany];
  assert.deepEqual(queries.map(content.parseContentPositionsQuery), [
    ["a", "b"],
    undefined,
    undefined,
    null,
    null,
    null,
  ]);
});

test("a summary counts the window's items for each position, newest first", () => {
  const [since, now] = ["2026-03-08T00:00:00.000Z", "2026-03-10T00:00:00.000Z"];
  // The window includes both ends: "oldest" lies exactly on its start and "newest" on its end,
  // while one millisecond later is out. Items without a date still count, but an unreadable date
  // such as "soon" doesn't.
  const items = [
    { title: "oldest", released_at: since, positions: ["seo", "seo", "ads"], urgent: true },
    { title: "undated", positions: ["seo"] },
    { title: "undated too", positions: ["seo", "pr"] },
    { title: "newest", released_at: now, positions: ["seo"] },
    ...["2026-03-10T00:00:00.001Z", "2026-03-07T23:59:59Z", "soon"].map((released_at) => ({
      title: "out",
      released_at,
      positions: ["ads"],
    })),
  ];
  const manifest = { channel: "stable", serial: 7, created_at: "2026-03-09T00:00:00Z", items };
  // "oldest" names seo twice but counts once, which gives 4. Only three titles are listed, so
  // "oldest" is missing from them although it still makes the position urgent. "kol" has no items
  // and gets no entry.
  assert.deepEqual(content.summarizeOfficialContent(manifest, { now, days: 2, positions: ["seo", "ads", "kol"] }), {
    channel: "stable",
    available: true,
    since,
    until: now,
    serial: 7,
    positions: [
      { position_id: "ads", count: 1, urgent: true, titles: ["oldest"] },
      { position_id: "seo", count: 4, urgent: true, titles: ["newest", "undated", "undated too"] },
    ],
  });
  // Without a filter "pr" joins the other two.
  assert.equal(content.summarizeOfficialContent(manifest, { now }).positions.length, 3);
});

test("in a company only the owner and the supervisor apply updates", () => {
  const may = (facts: object) =>
    content.canApplyContentUpdates({ company: true, is_owner: false, person_id: "p", ...facts });
  for (const facts of [{ company: false }, { is_owner: true }, { position_supervisor: "p" }]) assert.ok(may(facts).ok);
  // With person_id undefined the supervisor is undefined as well, and two missing values must not
  // count as the same person. An unknown company is treated as a company.
  for (const facts of [{}, { position_supervisor: "q" }, { person_id: undefined }, { company: undefined }]) {
    assert.deepEqual(may(facts), { ok: false, reason: "有更新，等负责人看" });
  }
});

test("a week belongs to the year of its Thursday", () => {
  // Weeks are reckoned in UTC: 07:00 at +08:00 on Monday is still Sunday the 3rd, so it falls in
  // W53. Monday 2024-12-30 has its Thursday on 2 January 2025 and so opens 2025-W01. The month in
  // Date.UTC counts from 0, so 2 is March.
  const times = ["2021-01-03T23:59:59Z", "2021-01-04T07:00:00+08:00", new Date("2024-12-30"), Date.UTC(2026, 2, 2)];
  assert.deepEqual(times.map(content.isoWeekOf), ["2020-W53", "2020-W53", "2025-W01", "2026-W10"]);
});

test("nothing that reads outside values throws on junk", async () => {
  const { canApplyContentUpdates, compareHelpVersion, contentTableProblem, helpNeedsNewerApp, isoWeekOf } = content;
  const { parseContentPositionsQuery, parseHelpIndex, splitHelpFrontmatter, summarizeOfficialContent } = content;
  // The functions are listed by hand because builtinContentTable throws on purpose. The last two
  // entries wrap junk in a valid header or item, so that it reaches the checks behind them.
  await assertSurvivesJunk(
    {
      canApplyContentUpdates,
      compareHelpVersion,
      contentTableProblem,
      helpNeedsNewerApp,
      isoWeekOf,
      parseContentPositionsQuery,
      parseHelpIndex,
      splitHelpFrontmatter,
      summarizeOfficialContent,
      items: (items) => parseHelpIndex({ schema: 1, generated_at: "", items }),
      addresses: (md, site, tags) => content.parseHelpIndexItem({ ...ITEM, md, tags }, site),
    },
    "id items now days positions released_at created_at title kind slug".split(" "),
  );
});
