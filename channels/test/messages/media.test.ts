import assert from "node:assert/strict";
import { test } from "node:test";
import {
  checkUrl,
  inlineCidImages,
  inlineRemoteImages,
  mailMediaOf,
  MemoryMessageStore,
  MESSAGE_MEDIA_VERSION,
  reparseMessageMedia,
  restoreRemoteImages,
  sanitizeMailHtml,
  sniffImageType,
} from "@plenvaro/channels/messages";
import { mail, NOW } from "./samples.ts";

test("nothing in sanitised mail runs, loads or covers the page", () => {
  const attacks = [
    "<script>evil()</script><style>@import 'evil'</style><title>evil</title>",
    '<img src=x onerror="evil()" srcset="https://evil/1 2x" data-pv-remote-src="javascript:evil">',
    '<a href="java\nscript:evil()">a</a><a href="/v1/evil">b</a><a href="data:text/html,evil" ping="https://evil">c</a>',
    '<table background="https://evil/1"><td style="background:url(https://evil/2);position:evil">',
    "<p style=\"background:\\75rl(//evil);background:image-set('//evil' 1x);width:expression(evil())\">",
    '<link rel=stylesheet href=//evil><meta http-equiv=refresh content="0;evil"><base href=//evil><form action=//evil>',
    "<iframe src=//evil></iframe><video poster=//evil></video><svg><image href=//evil /></svg><object data=//evil>",
    '<img src="data:image/svg+xml;base64,evil"><input type=image src=//evil>',
  ];
  for (const attack of attacks) assert.doesNotMatch(sanitizeMailHtml(attack).html, /evil/, attack);
  assert.deepEqual(sanitizeMailHtml('<p style="color:rgb(1, 2, 3)">Hi</p>'), {
    html: '<p style="color:rgb(1, 2, 3)">Hi</p>',
    has_remote_images: false,
  });
});

test("remote images wait until they are asked for, and each is fetched once", async () => {
  const pixel = '<img src="https://t.example/p?a=1&amp;b=$&">';
  const { html, has_remote_images } = sanitizeMailHtml(
    `${pixel}${pixel}<img src=//t.example/bad><img src=http://t.example/late> data-pv-remote-src="https://t.example/text"`,
  );
  assert.equal(has_remote_images, true);
  assert.doesNotMatch(html, / src=/);
  assert.equal(restoreRemoteImages(html).match(/ src=/g)?.length, 4);
  const fetched: string[] = [];
  const load = async (url: string) => {
    fetched.push(url);
    if (url.endsWith("bad")) throw new Error("refused");
    return { ok: true as const, data_uri: "data:image/png;base64,AA" };
  };
  const result = await inlineRemoteImages(html, load, { maxCount: 2 });
  assert.deepEqual(fetched, ["https://t.example/p?a=1&b=$&", "https://t.example/bad"]);
  assert.deepEqual([result.shown, result.failed, result.html.match(/ src="data:/g)?.length], [1, 2, 2]);
});

test("hostile HTML is cut down to what can be read without holding up the server", () => {
  for (const [html, longest] of [
    [`<a href="http://${"<!---->".repeat(40_000)}">x</a><p>${"<".repeat(1_000_000)}`, 600_000],
    [`<p style="${"color:red;".repeat(20_000)}">x</p>`, 10],
    ['<i style="color:red"></i>'.repeat(10_000), 130_000],
    ["<div>".repeat(50_000), 220_000],
  ] as const) {
    assert.ok(sanitizeMailHtml(html).html.length <= longest, html.slice(0, 30));
  }
  assert.match(sanitizeMailHtml('<a href="http://a<!---->b"><img src="cid:<!---->">').html, /"http:\/\/a%3C.*"cid:%3C/);
  assert.equal(
    mailMediaOf({ html: `<img src="data:image/png;base64,${"A".repeat(1e6)}">Hi`, attachments: [] }).text,
    "Hi",
  );
});

test("an image that a mail names thousands of times is put in only while the budget lasts", async () => {
  const { html } = sanitizeMailHtml('<img src="https://t.example/big">'.repeat(2000));
  const data_uri = `data:image/png;base64,${"A".repeat(2_000_000)}`;
  const result = await inlineRemoteImages(html, async () => ({ ok: true, data_uri }));
  assert.deepEqual([result.shown, result.html.split(" src=").length - 1], [1, 9]);
});

test("only public web addresses may be fetched", async () => {
  const lookup = async (host: string) => (host === "mixed.example" ? ["93.184.216.34", "10.0.0.1"] : ["93.184.216.34"]);
  for (const url of ["nonsense", "ftp://a.example/", "https://u@a.example/"])
    assert.equal(await checkUrl(url, lookup), "bad_url", url);
  for (const host of ["a.example:8443", "a.localhost", "mixed.example", "[::1]", "0x7f.1"])
    assert.equal(await checkUrl(`https://${host}/`, lookup), "blocked_host", host);
  assert.ok((await checkUrl("https://a.example/x.png", lookup)) instanceof URL);
});

test("embedded images are put in while the budget lasts", () => {
  const content = Buffer.from("GIF89a......");
  const parts = [
    { cid: "a/b", contentType: "IMAGE/gif", content },
    { cid: "doc", contentType: "application/pdf", content },
  ];
  const { html, used } = inlineCidImages('"cid:doc" "cid:%E4" "cid:a%2Fb" "cid:a/b"', parts, 60);
  assert.deepEqual(
    [html, [...used]],
    [`"cid:doc" "cid:%E4" "data:image/gif;base64,${content.toString("base64")}" "cid:a/b"`, ["a/b"]],
  );
  assert.deepEqual([content, content.subarray(0, 11), Buffer.from("GIF88a......")].map(sniffImageType), [
    "image/gif",
    undefined,
    undefined,
  ]);
  const media = mailMediaOf({ html: "<p>Hi &amp; bye</p><p>Ann<img src='cid:a/b'></p>", attachments: parts });
  assert.deepEqual([media.text, media.attachments.map(({ inline }) => inline)], ["Hi & bye\nAnn", [true, undefined]]);
});

const RAW = [
  "Content-Type: multipart/related; boundary=b",
  "",
  "--b",
  "Content-Type: text/html",
  "",
  '<img src="cid:logo">',
  "--b",
  "Content-Type: image/png",
  "Content-ID: <logo>",
  "Content-Transfer-Encoding: base64",
  "",
  "AAAA",
  "--b--",
].join("\r\n");

function reparse(
  store: MemoryMessageStore,
  get: (ref: string) => { payload: string } | undefined,
  stopped?: () => boolean,
) {
  return reparseMessageMedia({
    now: () => NOW,
    candidates: () => store.parsedBefore(MESSAGE_MEDIA_VERSION, 0),
    get: (id) => store.get(id),
    put: (record) => store.put(record),
    rawStore: { get },
    stopped,
  });
}

test("a re-parse mends old mail once, and keeps what a person did meanwhile", async () => {
  const store = new MemoryMessageStore();
  const logo = { id: "old", name: "logo.png", mime: "image/png", size: 3, ref: "raw_logo" };
  store.put(mail("a", { raw_ref: "raw", html: '<img src="cid:logo">', attachments: [logo] }));
  store.put(mail("lost", { raw_ref: "gone" }));
  store.put(mail("aged", { raw_ref: "raw", received_at: "2025-01-01T00:00:00Z" }));
  const get = (ref: string) => (ref === "raw" && store.update("a", { labels: ["vip"] }) ? { payload: RAW } : undefined);
  assert.deepEqual(await reparse(store, get), { candidates: 2, updated: 1, unchanged: 0, broken: 1, remaining: 0 });
  const mended = store.get("a");
  assert.deepEqual(
    [mended?.html, mended?.attachments, mended?.labels],
    ['<img src="data:image/png;base64,AAAA" />', [{ ...logo, inline: true }], ["vip"]],
  );
  assert.equal((await reparse(store, get)).candidates, 0);
});

test("a re-parse that is stopped reports what remains", async () => {
  const store = new MemoryMessageStore();
  for (let place = 0; place < 25; place += 1) store.put(mail(`m${place}`, { raw_ref: "gone" }));
  const report = await reparse(
    store,
    () => undefined,
    () => store.get("m0")?.media_v !== undefined,
  );
  assert.deepEqual([report.broken, report.remaining], [20, 5]);
});

test("an image of many megabytes in the text is taken out of it", () => {
  const { text } = mailMediaOf({ text: `See [data:image/png;base64,${"A".repeat(20_000_000)}] here`, attachments: [] });
  assert.equal(text, "See [图片] here");
});
