/*
 * Holds the web module's rules to fixed examples: which hosts and paths are accepted, how roles'
 * uses, query fields and limits are brought into form, and how the outcome of a read is put into
 * words. Verdicts are built by readVerdict and passed on to readVerdictReport or withMissingParts,
 * while readNext takes a tool surface built from a mode and allowed names. The tests share no
 * changing state, so their order doesn't matter.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as web from "../../src/web/index.ts";
import { assertSurvivesJunk } from "../junk.ts";

const surface = (mode?: string, ...allow: string[]) => web.runToolSurface({ tools: { allow }, browser: { mode } });

test("a host is admitted by its own name, or by a wildcard at a dot", () => {
  // Spaces, capitals and a final dot make no difference. The empty entry and the bare wildcard
  // must admit nothing, not even the empty host below.
  const allowed = [" *.Reddit.com. ", "x.com", "", "*."];
  for (const host of ["reddit.com", "OLD.reddit.com.", "x.com"]) assert.ok(web.hostAllowed(host, allowed), host);
  for (const host of ["notreddit.com", "api.x.com", "", "reddit.com.evil.io"])
    assert.ok(!web.hostAllowed(host, allowed), host);
  // Every plain object inherits a constructor property, so this name must come out as unknown
  // instead of finding that. The repeated channel gives its host once.
  assert.deepEqual(web.expandChannelRefs(["a.com", "@tiktok", "@constructor", "@tiktok"]), {
    hosts: ["a.com", "*.tiktok.com"],
    unknown: ["@constructor"],
  });
});

test("a write guard covers its path and what lies below it", () => {
  // Matching goes by whole path segments: /aw/ads lies below /aw, but /awards only shares its
  // first letters. The query is left out of it.
  const guarded = ["/aw", "/aw/ads", "/aw?x=1", "/awards"].map(
    (path) => web.browserWriteGuardOf(`https://Ads.Google.com.${path}`) !== undefined,
  );
  assert.deepEqual(guarded, [true, true, true, false]);
});

test("a shop page is a known path on a public name", () => {
  assert.ok(web.isShopPageUrl("https://shop.example.com:443/products.json/?page=2"));
  assert.ok(!web.isShopPageUrl("https://shop.example.com/admin"));
  for (const host of [
    "shop.local",
    "shop.local.",
    "shop.local..",
    "shop.",
    "a.com:8443",
    "u@a.com",
    "10.0.0.1.",
    "0x7f000001",
    "[::ffff:10.0.0.1]",
  ])
    assert.ok(!web.isShopPageUrl(`https://${host}/products.json`), host);
  assert.ok(!web.isShopPageUrl("http://a.com/products.json"));
});

test("the extension's uses and their follow-ups come once each, in their own order", () => {
  const role = (id: string, ...uses: string[]) => ({ id, browser_extension: { uses } });
  assert.equal(web.extensionNeedOf([role("a"), { id: "b" }]), undefined);
  // The unknown use fax is dropped, and reddit_write appears once though two roles name it.
  // reddit_read comes first although it was named last.
  assert.deepEqual(
    web.extensionNeedOf([role("a", "reddit_write", "fax"), role("b"), role("c", "reddit_write", "reddit_read")]),
    { uses: ["reddit_read", "reddit_write"], role_ids: ["a", "c"] },
  );
  // Both Reddit uses lead to the same login step, which is listed once and before the consent,
  // whatever the order of the input.
  assert.deepEqual(web.extensionFollowOf(["ads_actions", "reddit_write", "reddit_read"]), {
    steps: ["reddit_login", "ads_consent"],
    plans: ["reddit_watch"],
  });
});

test("query fields and read limits are brought into form", () => {
  assert.deepEqual(
    [
      web.tidy("usernames", " @@Ann "),
      web.tidy("subreddit", "/R/AskReddit"),
      web.tidy("asin", "b0x"),
      web.tidy("query", "@Tent"),
    ],
    ["ann", "askreddit", "B0X", "@Tent"],
  );
  // 7.9 is cut to 7, the text "5" isn't taken as a number and gives way to 30, and 1e9 is held at
  // 1,000. The unknown key is dropped.
  assert.deepEqual(
    web.clampRedditBrowserReadLimits({
      min_interval_seconds: 7.9,
      max_pages_per_hour: "5",
      max_pages_per_day: 1e9,
      x: 1,
    }),
    { min_interval_seconds: 7, max_pages_per_hour: 30, max_pages_per_day: 1_000 },
  );
});

test("a reason is given only when every route failed and the result admits it", () => {
  const failed = { outcome: "failed" };
  assert.equal(web.attemptsAllFailed({ ok: false, attempts: [failed, failed, failed] }), "试了 3 条路都没通");
  // Here next is the admission in place of ok: false, and the attempts are found inside source.
  // The line break in the reason becomes a space.
  assert.equal(
    web.attemptsAllFailed({ next: "问用户", attempts: [], source: { attempts: [{ ...failed, reason: "要\n登录" }] } }),
    "要 登录",
  );
  // One success, or one entry that isn't an attempt at all, is enough to withhold the reason.
  for (const other of [{ outcome: "ok" }, 7])
    assert.equal(web.attemptsAllFailed({ ok: false, attempts: [failed, other] }), undefined);
  assert.equal(web.attemptsAllFailed({ attempts: [failed] }), undefined);
});

test("the surface key depends on the mode and the set of bare names alone", () => {
  const key = (allow: string[], mode?: string) => web.runToolSurfaceKey({ tools: { allow }, browser: { mode } });
  // A name counts without its prefix, so shop.a is a; repeats and order fall away too.
  assert.equal(key(["b", "shop.a", "b"]), key(["a", "b"]));
  assert.notEqual(key(["a"]), key(["a"], "rindle"));
  assert.match(key([]), /^ts1:[0-9a-f]{8}$/);
  assert.ok(surface("rindle").has(web.RINDLE_LADDER_TOOL) && !surface("launch").has(web.RINDLE_LADDER_TOOL));
});

test("a report shows the held page only while it waits for the person", () => {
  const extra = { url: "https://a.com/x", held: true, rindle_space: "7", hit: "滑块", evidence: ["1", "2", "3", "4"] };
  const { says, ...report } = web.readVerdictReport(web.readVerdict("captcha", extra));
  assert.match(says, /^被拦住了：.*滑块/);
  // The hit is put before the evidence and the list ends at four, so "4" is lost.
  assert.deepEqual(report, {
    verdict: "walled",
    step: "wait_for_human",
    reason: "captcha",
    evidence: ["滑块", "1", "2", "3"],
    held: true,
    page: extra.url,
    rindle_space: "7",
  });
  // The input still says held, but a stop leaves out the page. The hit isn't added again, since
  // 有滑块 already contains it.
  const stopped = web.readVerdictReport(web.readVerdict("captcha", { ...extra, step: "stop", evidence: ["有滑块"] }));
  assert.deepEqual([stopped.held, stopped.page, stopped.evidence], [undefined, undefined, ["有滑块"]]);
});

test("missing parts turn a success into a partial read and leave a failure alone", () => {
  const partial = web.withMissingParts(web.readVerdict("content", { via: "rindle", evidence: ["e"] }), [
    "a",
    "b",
    "c",
    "d",
  ]);
  // The sentence names only the first three missing parts, while the evidence takes all four after
  // its own entry.
  assert.deepEqual(
    [partial.ok, partial.via, partial.says, partial.evidence.join("")],
    [false, "rindle", "只读到一部分：a；b；c。不要说读全了。", "eabcd"],
  );
  const failed = web.readVerdict("failed");
  // The strict comparison is by identity: a failure comes back as the same object.
  assert.equal(web.withMissingParts(failed, ["a"]), failed);
});

test("the next step names only tools that the run has, and none against a wall", () => {
  // Each input is laid over a page whose read failed and should be tried another way, so a row
  // states only what differs.
  const cases: [Partial<web.ReadNextInput>, web.RunToolSurface, RegExp][] = [
    [{ step: "done" }, surface("rindle"), /^$/],
    [
      { reason: "canvas_table", browser_tried: true },
      surface("rindle", "work.bind_task_table"),
      /^这是在线表格.*；它也读不全，就用 `rindle_browser`.*直接做/,
    ],
    [{}, surface("launch"), /^用浏览器工具打开这个网页看/],
    [{ reason: "unavailable", third_party_off: true }, surface("rindle"), /请用户装好 rindle.*第三方转文字/],
    [{ browser_tried: true }, surface("rindle"), /可以自己打开这个网页/],
    [{ subject: "reddit" }, surface(), /missing 里写了怎么补/],
    [{ subject: "table", reason: "canvas_table" }, surface(undefined, "bind_task_table"), /导出或复制给你/],
    [
      { step: "wait_for_human", reason: "login_wall", held: true },
      surface("rindle"),
      /^页面还开着，请用户在rindle 浏览器里登录/,
    ],
    [{ step: "stop", reason: "no_access" }, surface("rindle"), /^不要重试.*开通权限/],
  ];
  // Without a next step the result may be undefined, which becomes the empty text that the first
  // row expects.
  for (const [input, tools, sentence] of cases)
    assert.match(
      web.readNext({ subject: "page", step: "try_other_way", reason: "failed", ...input }, tools) ?? "",
      sentence,
    );
});

test("junk makes nothing throw", () => {
  // These take only what this package has built.
  const trusting = new Set<unknown>([web.readNext, web.humanNext, web.readVerdictReport, web.withMissingParts]);
  // Functions are collected from the module's exports, so a new one is tested here unless it is
  // added to the exceptions.
  const readers = Object.entries(web).flatMap(([name, value]) =>
    typeof value === "function" && !trusting.has(value) ? [[name, value] as const] : [],
  );
  return assertSurvivesJunk(Object.fromEntries(readers), [
    "url",
    "frames",
    "title",
    "text",
    "attempts",
    "outcome",
    "missing",
    "tools",
    "allow",
    "browser_extension",
    "uses",
    "evidence",
    "hit",
    "chars",
  ]);
});
