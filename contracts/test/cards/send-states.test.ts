/*
 * Checks how the raw results of outward sends become one vocabulary of send states, failures and
 * timeline texts. The distinction that matters throughout is between a write that didn't go out
 * and one that may have: the second must not pass for a plain failure, since sending it again
 * could post it twice.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as cards from "../../src/cards/index.ts";
import { assertSurvivesJunk } from "../junk.ts";

test("the timeline shows a link only for what is confirmed", () => {
  assert.equal(cards.sendTimelineText({ state: "sent_confirmed", link: "L", reason: " " }), "对外发送：已发出：L");
  assert.equal(
    cards.sendTimelineText({ state: "failed_final", link: "L", reason: " 被拒 " }),
    "对外发送：没发出去——被拒",
  );
});

test("a failure says whether the write may be out, and whether it is tried again", () => {
  // A click without confirmation may have posted, and so may a 503 or an upstream error without a
  // status, so these are `possibly_sent` and not final. A 429 under `upstream_error` is a refusal
  // and final, whereas the code `rate_limited` with the same 429 can be tried again.
  const cases: [cards.SendFailure | undefined, possibly_sent: boolean, final: boolean, reason: string][] = [
    [cards.rindleSendFailure({ state: "filled", clicked: true }), true, false, "rindle_unconfirmed"],
    [cards.rindleSendFailure({ state: "blocked", why: "thread locked" }), false, true, "target_gone"],
    [cards.rindleSendFailure({ state: "blocked" }), false, true, "platform_blocked"],
    [cards.rindleSendFailure({ state: "needs_login" }), false, false, "rindle_needs_login"],
    [cards.socialApiSendFailure("rate_limited", 429), false, false, "rate_limited"],
    [cards.socialApiSendFailure("upstream_error", 429), false, true, "upstream_429"],
    [cards.socialApiSendFailure("upstream_error", 503), true, false, "upstream_ambiguous"],
    [cards.socialApiSendFailure("upstream_error"), true, false, "upstream_ambiguous"],
    [cards.socialApiSendFailure("no_scope"), false, true, "no_scope"],
  ];
  for (const [failure, possibly_sent, final, reason] of cases)
    assert.deepEqual(failure, { possibly_sent, final, reason });
  assert.equal(cards.rindleSendFailure({ state: "sent", clicked: true }), undefined);
});

test("the send state of a Reddit write", () => {
  // An expired entry depends on how far the browser got: if it was `filled`, the write may be out;
  // without that, the failure is final. `dismissed` turns an unknown into cancelled, and a queued
  // entry counts as sending once the browser needs a human.
  const cases: [cards.RedditWriteFacts, cards.SendState][] = [
    [{ state: "sent" }, "sent_confirmed"],
    [{ state: "failed", outcome: "rindle_unconfirmed" }, "sent_unknown"],
    [{ state: "failed", outcome: "rindle_unconfirmed", dismissed: true }, "cancelled"],
    [{ state: "failed", outcome: "expired", rindle: { state: "filled" } }, "sent_unknown"],
    [{ state: "failed", outcome: "expired" }, "failed_final"],
    [{ state: "failed", outcome: "dropped" }, "cancelled"],
    [{ state: "awaiting" }, "sending"],
    [{ state: "queued", rindle: { state: "needs_human" } }, "sending"],
    [{ state: "queued", rindle: { state: "queued" } }, "queued"],
  ];
  for (const [entry, state] of cases) assert.equal(cards.sendStateOfRedditWrite(entry), state, JSON.stringify(entry));
});

test("the send state of a social post", () => {
  // The ledger fills in what the post can't tell. A failed post stays unknown if the ledger says
  // so, but a retryable failure becomes final. Published and cancelled override the ledger, and a
  // handoff, even an empty one, means sending. A draft has no send state at all.
  const cases: [cards.SocialPostFacts, ledger: cards.SendState | undefined, cards.SendState | undefined][] = [
    [{ status: "draft" }, "sending", undefined],
    [{ status: "published" }, "sent_unknown", "sent_confirmed"],
    [{ status: "failed", cancelled: true }, "sent_unknown", "cancelled"],
    [{ status: "failed" }, "sent_unknown", "sent_unknown"],
    [{ status: "failed" }, "failed_retryable", "failed_final"],
    [{ status: "scheduled", handoff: {} }, "failed_retryable", "sending"],
    [{ status: "scheduled", rindle: { state: "filled" } }, undefined, "sending"],
    [{ status: "scheduled" }, "failed_retryable", "failed_retryable"],
    [{ status: "scheduled" }, undefined, "queued"],
  ];
  for (const [post, ledger, state] of cases)
    assert.equal(cards.sendStateOfSocialPost(post, ledger), state, JSON.stringify(post));
});

test("junk for a send makes nothing throw", () => {
  const { sendTimelineText, rindleSendFailure, socialApiSendFailure, sendStateOfRedditWrite, sendStateOfSocialPost } =
    cards;
  return assertSurvivesJunk(
    { sendTimelineText, rindleSendFailure, socialApiSendFailure, sendStateOfRedditWrite, sendStateOfSocialPost },
    ["state", "reason", "link", "why", "rindle", "status"],
  );
});
