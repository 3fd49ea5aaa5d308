/*
 * Checks how utterances are put into a tree, how a thread's status is told, and how a triage
 * decision is read and matched to a candidate. The inputs are small and made by hand, with `said`
 * filling in what a case doesn't care about.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  candidateMatchesDomain,
  type DecisionAnswer,
  finishThread,
  orderUtterances,
  parseDmTriageDecisionResult,
  statusOf,
  type Utterance,
} from "../../src/conversations/index.ts";

const said = (id: string, parent_id?: string, more: Partial<Utterance> = {}): Utterance => ({
  id,
  parent_id,
  depth: 0,
  role: "originator",
  ...more,
});

test("utterances form a tree, whatever order, loops and repeats the source has", () => {
  // "a" has a parent that isn't in the list, so it becomes a root and keeps its depth of 2, from
  // which "b", "c" and "d" count on. The loop of "x" and "y" and the self-parented "s" come out at
  // depth 0, and the second "b" is dropped.
  const list = [
    said("x", "y"),
    said("y", "x"),
    said("b", "a"),
    said("a", "gone", { depth: 2 }),
    said("s", "s"),
    said("c", "a"),
    said("d", "b"),
    said("b"),
  ];
  assert.equal(
    orderUtterances(list)
      .map(({ id, depth }) => `${id}${depth}`)
      .join(" "),
    "a2 b3 d4 c3 s0 x0 y0",
  );
  // The first one's parent "-1" doesn't exist, so depths run from 0 to 29,999. A walk that
  // recursed once per level could run out of stack here.
  const chain = Array.from({ length: 30_000 }, (_, n) => said(`${n}`, `${n - 1}`));
  assert.equal(orderUtterances(chain).at(-1)?.depth, 29_999);
});

test("a thread waits for us while their latest live word is later than ours", () => {
  const ours = said("o", undefined, { role: "ours", at: "2026-03-01T10:00:00Z" });
  const theirs = (at: string, status?: string) => said("t", undefined, { at, status });
  // 18:00 at +08:00 is the same instant as ours, and a tie counts as replied. Compared as text it
  // would look later. Deleted or removed words don't count on either side.
  for (const [list, status] of [
    [[], "replyable"],
    [[ours], "replied"],
    [[ours, theirs("2026-03-01T18:00:00+08:00")], "replied"],
    [[ours, theirs("2026-03-01T10:00:01Z")], "replyable"],
    [[ours, theirs("2026-03-01T10:00:01Z", "deleted")], "replied"],
    [[{ ...ours, status: "removed" }, theirs("2026-03-01T09:00:00Z")], "replyable"],
  ] as const) {
    assert.equal(statusOf(list, false), status);
  }
  const utterances = [
    ours,
    ...["Ann", "ann", "Bot"].map((author) => said(author, "o", { author, noise: author === "Bot" })),
  ];
  // The total of 6 is four utterances plus 2.7 collapsed ones cut down to 2.
  const view = finishThread({ source: "forum", id: "1", utterances, collapsed: 2.7, locked: true, read_at: "" });
  assert.partialDeepStrictEqual(view, { status: "ended", total: 6, collapsed: 2, our_last_reply_at: ours.at });
  // "Ann" and "ann" are one person under the first spelling. Noise and our own words are left out.
  assert.deepEqual(view.participants, [{ name: "Ann", role: "originator", count: 2 }]);
});

test("a direct message's decision is read leniently, and finds its position", () => {
  assert.partialDeepStrictEqual(parseDmTriageDecisionResult({ answers: [] }), {
    needs_reply: false,
    domain: "other",
    confidence: 0.5,
    priority: "normal",
  });
  // A `yes` of 0.5 is enough for a reply. The probability of 7 is capped at 1 and goes before the
  // stated confidence of 0.2. For spam, `yes` at 0.4 outweighs `probs`, while the complaint has
  // only `probs` to go by.
  const answers: DecisionAnswer[] = [
    { id: "needs_reply", yes: 0.5 },
    { id: "target_domain", choice: "kol", probs: { kol: 7 }, confidence: 0.2 },
    { id: "priority", choice: "high" },
    { id: "is_spam", yes: 0.4, probs: { yes: 1 } },
    { id: "is_complaint", probs: { yes: 0.6 } },
  ];
  assert.deepEqual(parseDmTriageDecisionResult({ answers }), {
    needs_reply: true,
    domain: "kol",
    confidence: 1,
    priority: "high",
    labels: ["complaint"],
    by: "decision_model",
  });
  // The candidate whose id is the third argument matches without capabilities. Mixed capabilities
  // match no single domain here, and an explicit domain outweighs them.
  for (const [candidate, domain, matches] of [
    [{ id: "source" }, "social", true],
    [{ id: "p" }, "social", false],
    [{ id: "p", capabilities: ["social_dm", "shop_support"] }, "social", false],
    [{ id: "p", capabilities: ["b2b_leads"] }, "b2b", true],
    [{ id: "p", domain: "kol", capabilities: ["b2b_leads"] }, "b2b", false],
  ] as const) {
    assert.equal(candidateMatchesDomain(candidate, domain, "source"), matches);
  }
});
