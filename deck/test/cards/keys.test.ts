/*
 * Checks the lookups from a card's kind and payload to its category, layout, button texts and
 * verbs, along with the grouping by band. They share one pattern: the most specific entry wins,
 * and an unknown name ends at a default or at undefined.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CARD_NOTICES } from "@plenvaro/contracts/cards";
import {
  categoryKey,
  groupByBand,
  isOutboundPostPayload,
  labelsFor,
  layoutFor,
  verbKey,
} from "../../src/cards/index.ts";

test("every kind with a notice row has a category and button texts of its own", () => {
  // `staged_change` is left out because it has no category of its own, as the next test asserts.
  // Comparing with an unknown kind's labels shows whether a kind fell through to the defaults.
  for (const kind of Object.keys(CARD_NOTICES).filter((name) => name !== "staged_change")) {
    assert.ok(categoryKey(kind), kind);
    assert.notDeepEqual(labelsFor(kind, ["approve"]), labelsFor("unknown", ["approve"]), kind);
  }
});

test("a change kind counts for staged changes only, and unknown kinds get the defaults", () => {
  // `constructor` exists on every plain object, so an unguarded table lookup would return an
  // inherited function instead of the default layout.
  assert.deepEqual(
    [
      layoutFor("staged_change", "design_variant"),
      layoutFor("outbound_draft", "refund"),
      layoutFor("staged_change"),
      layoutFor("constructor"),
    ],
    ["variants", "outbound", "change", "change"],
  );
  assert.equal(categoryKey("staged_change"), undefined);
  assert.deepEqual(labelsFor("unknown", ["approve", "open"]), { approve: "批准", open: "打开" });
});

test("a verb is the kind's own, else its primary one, else the layout's", () => {
  // `work_handoff` has its own text for reject. `staged_change` has none here, so the outbound
  // layout supplies it, with approve reading as publish.
  assert.equal(verbKey("request", "reject", "work_handoff"), "verb.handoff.decline");
  assert.equal(verbKey("outbound", "approve", "staged_change"), "verb.outbound.publish");
  assert.equal(verbKey("outbound", "reject", "staged_change"), "verb.outbound.reject");
  assert.equal(verbKey("change", "approve", "staged_change"), "verb.change.approve");
  assert.equal(verbKey("change", "snooze"), undefined);
});

test("a new post is told from an answer", () => {
  const posts = [
    { form: "reddit_write", target: { kind: "submit" } },
    { form: "social_post", in_reply_to: "1" },
    { venue_target: { kind: "post" }, parent_text: "x" },
    { post_kind: "link" },
    { target_kind: "submit" },
  ];
  // `post_kind` counts only when nothing else speaks: a form such as `reddit_write` or a reply
  // reference overrules it.
  const others = [
    null,
    {},
    { form: "reddit_write", post_kind: "link" },
    { form: "social_reply", post_kind: "link" },
    { post_kind: "link", in_reply_to: "1" },
  ];
  // Filtering both lists together proves that each post is kept and nothing else is.
  assert.deepEqual([...posts, ...others].filter(isOutboundPostPayload), posts);
});

test("every band has its group, and an unknown band has none", () => {
  // The four counts are the known bands in order; `P9` adds to none of them and creates no fifth
  // group.
  assert.deepEqual(
    groupByBand([{ priority_band: "P1" }, { priority_band: "P9" }]).map(({ count }) => count),
    [0, 1, 0, 0],
  );
});
