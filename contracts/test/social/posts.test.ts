/*
 * Exercises the exports of the social index that deal with posting and replying: what happens
 * after a scripted write, what a readback proves, compose links, video addresses, reply payloads
 * and sender domains. Nearly all tests are tables of plain values, so a new case is a new row.
 * `SHORT` and `LONG` name the same video in two forms, and several tests rely on the two being
 * treated as equal. The last test collects the functions from the module itself.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as social from "../../src/social/index.ts";
import { assertSurvivesJunk } from "../junk.ts";

const ID = "aB3_dE6-hI9";
const SHORT = `https://youtu.be/${ID}`;
/**
 * The mixed-case host and the `v` that is not the first parameter are deliberate: both have to be
 * tolerated.
 */
const LONG = `https://www.YouTube.com/watch?t=4&v=${ID}`;

test("what follows a scripted write, and what the person is shown", () => {
  // Columns are the facts, the next step and the scene shown; a missing scene means `undefined`.
  // `handed_off` turns a blocked write from `stop` into `wait_human`. The last row says "closed"
  // and "not found" about the browser and the comment box, so it must not be taken for a deleted
  // post.
  const cases: [social.RindleWriteFacts, social.RindleWriteNext, social.RindleHandoffScene?][] = [
    [{ state: "needs_login", clicked: true, handed_off: true }, "stop"],
    [{ state: "sent", clicked: true }, "done"],
    [{ state: "filled" }, "review", "review"],
    [{ state: "blocked" }, "stop", "blocked"],
    [{ state: "blocked", handed_off: true }, "wait_human", "blocked"],
    [{ state: "needs_login" }, "plugin", "login"],
    [{ state: "needs_human", why: "a Permission Prompt" }, "wait_human", "prompt"],
    [{ state: "needs_human" }, "wait_human", "took_over"],
    [{ state: "failed", why: "This post was deleted" }, "gone"],
    [{ state: "failed", why: "该评论已被删除" }, "gone"],
    [{ state: "failed", why: "Target closed: comment box not found" }, "plugin"],
  ];
  // One comparison checks both functions on the same facts, and the message prints the facts of a
  // failing row.
  for (const [result, next, scene] of cases)
    assert.deepEqual(
      [social.rindleWriteNextRaw(result), social.rindleHandoffSceneOf(result)],
      [next, scene],
      JSON.stringify(result),
    );
  // A group has no post platform, yet replies in it go through the comment one.
  assert.deepEqual(
    [social.rindlePostPlatformOf("facebook_group"), social.rindleReplyPlatformOf("facebook_group")],
    [undefined, "facebook-comment"],
  );
});

test("a readback leaves a note unless it shows what was sent", () => {
  // `/^$/` stands for no note. Seeing 3 images when 2 were sent is fine, fewer is not. A `text`
  // post type outweighs `embed: true`, and the `LONG` address counts as the card's own video
  // although its text differs.
  const cases: [string | undefined, RegExp][] = [
    [social.replyImagesReadbackNote(0), /^$/],
    [social.replyImagesReadbackNote(2, {}), /2 张图在不在没核上/],
    [social.replyImagesReadbackNote(2, { images_seen: 0 }), /没看到图/],
    [social.replyImagesReadbackNote(2, { images_seen: 1 }), /只看到 1 张图（带了 2 张）/],
    [social.replyImagesReadbackNote(2, { images_seen: 3 }), /^$/],
    [social.linkPostReadbackNote(SHORT), /没读回帖子页/],
    [social.linkPostReadbackNote(SHORT, { post_type: "text", embed: true }), /「text」帖/],
    [social.linkPostReadbackNote(SHORT, { href: "https://a.com" }), /和卡上的不一样/],
    [social.linkPostReadbackNote(SHORT, { href: LONG }), /只显示成链接/],
    [social.linkPostReadbackNote(SHORT, { embed: true }), /^$/],
  ];
  for (const [note, expected] of cases) assert.match(note ?? "", expected);
});

test("a compose link carries whole characters, and never leads to another site", () => {
  const link = social.socialComposeUrl("x", `&\ud83d ${"😀".repeat(3_000)}`);
  // The text is held to 2,800 characters: `&`, the replacement for the lone surrogate, a space and
  // 2,797 emoji. A lone surrogate left in place would make `encodeURIComponent` throw.
  assert.equal(new URL(link?.url ?? "").searchParams.get("text"), `&\ufffd ${"😀".repeat(2_797)}`);
  assert.deepEqual(social.socialComposeUrl("meta", "", "HTTPS://facebook.com/acme"), {
    url: "HTTPS://facebook.com/acme",
    prefilled: false,
  });
  // The host only begins with facebook.com, so the platform's own address is used instead.
  assert.equal(
    social.socialComposeUrl("facebook", "", "https://facebook.com.evil.io/")?.url,
    "https://www.facebook.com/",
  );
  // Every plain object inherits `constructor`, so a bare lookup by platform name would find
  // something here.
  assert.equal(social.socialComposeUrl("constructor", ""), undefined);
});

test("a video is known in every form of its address", () => {
  for (const address of [
    `${SHORT}。`,
    LONG,
    `https://m.youtube.com/shorts/${ID}`,
    `https://www.youtube-nocookie.com/embed/${ID}`,
  ])
    assert.equal(social.videoLinkOf(address)?.video_id, ID, address);
  assert.equal(social.videoLinkOf("https://player.vimeo.com/video/123456")?.provider, "vimeo");
  // Five digits are too few for a Vimeo id, a channel is no video, and a matching `v` on another
  // host does not count.
  for (const address of ["https://vimeo.com/12345", "https://youtube.com/@acme", `https://a.com/watch?v=${ID}`])
    assert.equal(social.videoLinkOf(address), undefined, address);
});

test("a link leaves a text with the line that announced it, and enters it once", () => {
  // `withoutLink` is given `SHORT` but also removes `LONG`. A line that merely announces the video
  // goes with it, while a sentence around the link stays, and the double space in "Ask  me" is
  // left alone.
  const cases: [string, string][] = [
    [`New tent\n\n➡️ Watch it here: ${LONG}\n\nAsk  me`, "New tent\n\nAsk  me"],
    [`We filmed ${SHORT} in May, see https://a.com`, "We filmed in May, see https://a.com"],
    [`完整视频：${SHORT}\n先看${SHORT}再买`, "先看再买"],
    [`See [our test](${SHORT}).`, "See our test."],
    [`新帐篷\n视频：${SHORT}。\n<${SHORT}>`, "新帐篷"],
    [`Our test (${SHORT}) took a day`, "Our test took a day"],
  ];
  for (const [text, rest] of cases) assert.equal(social.withoutLink(text, SHORT), rest);
  // A text that already holds the video is returned untouched, trailing space included. A blank
  // one becomes the bare link.
  assert.deepEqual(
    [`(${LONG}) `, " ", "Hi \n"].map((text) => social.withLink(text, SHORT)),
    [`(${LONG}) `, SHORT, `Hi\n\n${SHORT}`],
  );
});

test("reply payloads and their images are checked member by member", () => {
  const dm_origin = { platform: "x", account_id: "a", external_thread_id: "e", counterpart_handle: "" };
  const payload = { form: "social_dm_reply", dm_origin, thread_id: "t", body: { text: "hi" } };
  assert.ok(social.isSocialDmReplyPayload(payload));
  // An empty handle passes, a missing one does not.
  assert.ok(!social.isSocialDmReplyPayload({ ...payload, dm_origin: { ...dm_origin, counterpart_handle: undefined } }));
  const image = { id: "rimg_1", mime: "image/png", width: 4 };
  // Only the first survives: its blank name becomes the id, the string height is dropped and the
  // missing size becomes 0. The others fail on the form of the id and on the image type.
  const images = [
    { ...image, name: " ", height: "3" },
    { ...image, id: "rimg_../x" },
    { ...image, mime: "image/svg+xml" },
  ];
  assert.deepEqual(social.socialReplyImagesOf({ images }), [{ ...image, name: "rimg_1", bytes: 0 }]);
  // On X a public reply may carry images, a private message may not.
  assert.equal(social.socialReplyNoImageSay("x", "X"), undefined);
  assert.match(social.socialReplyNoImageSay("x", "X", "dm") ?? "", /^X 的私信/);
  assert.match(social.socialReplyNoImageSay("youtube", "YouTube") ?? "", /^YouTube 的回复不能带图/);
});

test("sender domains are read from a list or a pasted mail filter", () => {
  assert.deepEqual(social.normalizeDoorbellDomains(["From:(@A.com OR b.com)", 7, "from:@a.com; c.com，d.com"]), [
    "a.com",
    "b.com",
    "c.com",
    "d.com",
  ]);
});

test("junk makes nothing throw", () => {
  // Read from the module, so a newly exported function is tested without being listed here.
  const readers = Object.entries(social).flatMap(([name, value]) =>
    typeof value === "function" ? [[name, value] as const] : [],
  );
  // This one takes a parent lookup as its second argument, so junk goes into the lookup's result
  // instead. It must come after the spread below to replace the raw export.
  const inRedditConversation = (id: string, parent: string, target: string) =>
    social.inRedditConversation(id, () => parent, target);
  return assertSurvivesJunk({ ...Object.fromEntries(readers), inRedditConversation }, [
    "state",
    "why",
    "kind",
    "fullname",
    "url",
    "subreddit",
    "utterances",
    "id",
    "payload",
    "images",
    "href",
    "post_type",
  ]);
});
