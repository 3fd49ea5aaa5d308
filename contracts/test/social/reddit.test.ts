/*
 * Covers the Reddit rules of the social index: post addresses, reply targets, conversations, the
 * weekly window, desk cards and failure notices. Inputs are small literals, and dates are passed
 * in, so no result depends on the clock. Ids carry Reddit's type prefixes, `t1_` for comments,
 * `t3_` for posts and `t4_` for messages, and the tests vary their case because matching has to
 * ignore it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as social from "../../src/social/index.ts";

const POST = "https://www.reddit.com/r/tents/comments/ab1/";

test("every address of a post or its comments gives the post's own, and no other site's does", () => {
  // A row without a second value expects `undefined`. Real slugs are kept, while the fillers `_`
  // and `Comment` are dropped.
  const cases: [string, string?][] = [
    [`${POST}best_tent/.json?limit=5`, `${POST}best_tent/`],
    [`${POST}best_tent/c9/#x`, `${POST}best_tent/`],
    [`${POST}_/c9`, POST],
    [`${POST}Comment/c9/`, POST],
    ["/r/tents/comments/ab1.JSON", POST],
    ["r/tents/comments/ab1"],
    ["https://notreddit.com/r/tents/comments/ab1"],
    ["ftp://reddit.com/r/tents/comments/ab1"],
    ["https://www.reddit.com/r/tents/"],
  ];
  for (const [address, post] of cases) assert.equal(social.redditPostUrlOf(address), post, address);
  assert.equal(social.parseRedditCommentsUrl(`${POST}_/c9.json`)?.seg3, "c9");
});

test("a post can be answered without its address, a comment only with it, a message never", () => {
  const item = { id: "w1", fullname: "t3_ab1", subreddit: "/r/tents", text: "Which?", author: "ann" };
  const common = { subreddit: "tents", parent_author: "ann", source: { type: "reddit_watch_item", id: "w1" } };
  assert.deepEqual(social.redditTargetFromItem({ ...item, kind: "post" }), {
    ...common,
    kind: "comment",
    parent_fullname: "t3_ab1",
    post_text: "Which?",
    post_author: "ann",
  });
  const comment = { ...item, kind: "comment", fullname: "t1_c9", inbox_type: "message" } as const;
  // The subreddit is missing, so it is taken from the address. The `t1_` prefix outweighs
  // `inbox_type`, which says message.
  assert.deepEqual(social.redditTargetFromItem({ ...comment, subreddit: undefined, url: `${POST}_/c9?context=3` }), {
    ...common,
    kind: "reply",
    parent_fullname: "t1_c9",
    parent_text: "Which?",
    permalink: "/r/tents/comments/ab1/_/c9/",
  });
  // Without an address there is no permalink to reply to, so there is no target.
  assert.equal(social.redditTargetFromItem(comment), undefined);
  assert.equal(social.redditTargetFromItem({ ...comment, url: POST, fullname: "T4_m" }), undefined);
});

test("a conversation is the target's branch, the answers to that, and all below the target", () => {
  // `t1_nephew` answers a sibling of the target and is left out, whereas a grandchild of the
  // target is in. `t1_x` and `t1_y` are each other's parent, so a climb through them must not run
  // forever.
  const parents = {
    t1_top: "t3_p",
    t1_target: "t1_top",
    t1_sibling: "T1_TOP",
    t1_nephew: "t1_sibling",
    t1_child: "t1_target",
    t1_grandchild: "t1_child",
    t1_other: "t3_p",
    t1_x: "t1_y",
    t1_y: "t1_x",
  };
  const list = [
    { fullname: "t3_p" },
    ...Object.entries(parents).map(([fullname, parent_fullname]) => ({ fullname, parent_fullname })),
  ];
  const line = { utterances: [{ id: "t1_target", parent_id: "t1_top" }] };
  const prior = (target: string) =>
    social.redditPriorInConversation(list, line, target).map(({ fullname }) => fullname.slice(3));
  assert.deepEqual(prior("T1_Target"), ["top", "target", "sibling", "child", "grandchild"]);
  // Ten entries, less the post itself and the two in the loop.
  assert.equal(prior("t3_p").length, 7);
  // For a target that is not in the list, only one of the ten entries is dropped.
  assert.equal(prior("t1_unread").length, 9);
  assert.equal(
    social.inRedditConversation("t1_z", (id) => (id === "t1_x" ? "t1_y" : "t1_x"), "t1_y"),
    true,
  );
});

test("the week begins at local midnight on Sunday", () => {
  // At +480 minutes it is already Sunday 01:00 on 8 March, so the week is one hour old.
  assert.deepEqual(social.redditWeekWindow("2026-03-07T17:00:00Z", 480), {
    since: "2026-03-07T16:00:00.000Z",
    until: "2026-03-07T17:00:00.000Z",
  });
  // At -300 it is still Saturday 22:00, so the week goes back to 1 March, 05:00 UTC.
  assert.equal(social.redditWeekWindow("2026-03-08T03:00:00Z", -300)?.since, "2026-03-01T05:00:00.000Z");
});

test("which cards lie on the extension's desk", () => {
  const write = (rule: string, desk?: string) => ({
    kind: "outbound_draft",
    payload: { form: "reddit_write", desk },
    routing: { rule },
  });
  const post = { kind: "staged_change", payload: { kind: "social_post", after: { desk: "plugin" } } };
  // A named desk decides first. Without one, `role_holder` puts a write on the desk and `owner`
  // does not. The last card has no `reddit_write` form, so its desk is ignored.
  const cards = [
    post,
    write("role_holder"),
    write("owner", "plugin"),
    write("owner"),
    write("role_holder", "plenvaro"),
    { kind: "outbound_draft", payload: { desk: "plugin" } },
  ];
  assert.deepEqual(cards.map(social.isPluginDeskCard), [true, true, true, false, false, false]);
});

test("a card gets one notice, for a recent failure that nobody dismissed", () => {
  const row = (approval_item_id: string, rest = {}) => ({
    state: "failed",
    queued_at: "2026-01-01",
    finished_at: "2026-03-09",
    approval_item_id,
    ...rest,
  });
  // The first row has no finish date and is judged by its old queue date. The third repeats a card
  // already noticed. An unreadable date does not make a failure old, so `d` stays.
  const rows = [
    row("a", { finished_at: undefined }),
    row("a"),
    row("a"),
    row("b", { dismissed: true }),
    row("c", { state: "sent" }),
    row("d", { finished_at: "?" }),
  ];
  // `indexOf` compares identity, which tells the two equal `a` rows apart.
  assert.deepEqual(
    social.redditWriteNotices(rows, "2026-03-10").map((kept) => rows.indexOf(kept)),
    [1, 5],
  );
});
