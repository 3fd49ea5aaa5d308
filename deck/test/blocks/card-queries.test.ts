/*
 * Runs the approval, refund and pending-change queries on small sets of cards and compares the
 * figures and rows with ones worked out by hand. `card` dates each card by its age in days before
 * the fixed `NOW`, and `decision` dates what was decided about it in the same way. Both ages
 * matter, because a query may go by when a card was made, when it was decided, or both.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalItem } from "@plenvaro/contracts";
import { refundAmount, runQuery } from "../../src/blocks/index.ts";
import { card, context, daysAgo, scalarOf, tableOf } from "./contexts.ts";

type Decision = NonNullable<ApprovalItem["decision"]>;

/**
 * `days` is the age of the decision, not of the card, so it has to be the smaller of the two. The
 * last argument tells a person from "mandate", whose decisions the counts leave out.
 */
const decision = (days: number, action: Decision["action"], by = "ada"): Decision => ({
  action,
  by,
  at: daysAgo(days),
  via: "workstation",
});

test("the backlog of replies is compared with what waited a week ago, and a rewrite counts once", () => {
  // A week ago two cards were waiting: the one of 20 days, and the one of 9 days that was decided
  // only 6 days ago. The card of 10 days had been decided by then. Now three wait, so the change
  // is (3 - 2) / 2 = 50%. The withdrawn card was replaced by card-0.9 and doesn't count beside it,
  // and a staged change is no reply.
  const approvals = [
    card(20),
    card(9, { state: "applied", decision: decision(6, "approve") }),
    card(10, { state: "applied", decision: decision(8, "approve") }),
    card(1, { state: "withdrawn", links: { children: [], superseded_by: "card-0.9" } }),
    card(0.9),
    card(0.1, { state: "in_review" }),
    card(0.2, { state: "blocked" }),
    card(0.3, { kind: "staged_change" }),
  ];
  assert.deepEqual(scalarOf("approvals.pending_replies", { approvals }), {
    value: 3,
    previous: 2,
    delta_pct: 50,
    spark: [0, 0, 0, 0, 0, 1, 1],
  });
});

test("decisions count as a person took them, and the records list what has ended", () => {
  // Two decisions count: "approve" and "approve_edited" by ada. The mandate's approval, the
  // deferral and the rejection of 30 days ago don't. One of the two went through unedited, which
  // makes the rate 50.
  const approvals = [
    card(5, { state: "applied", decision: decision(1, "approve") }),
    card(2, { state: "applied", decision: decision(2, "approve_edited") }),
    card(3, { state: "applied", decision: decision(3, "approve", "mandate") }),
    card(4, { state: "deferred", decision: decision(4, "defer") }),
    card(30, { state: "rejected", decision: decision(30, "reject") }),
    card(1),
  ];
  assert.equal(scalarOf("approvals.decided", { approvals }).value, 2);
  assert.equal(scalarOf("approvals.as_proposed_rate", { approvals }).value, 50);
  const records = runQuery("records.timeline", context({ approvals }), "last_7d");
  assert.ok(records.status === "ok" && "rows" in records.data);
  // The order follows the decisions, newest first (1, 2 and 3 days ago), not the age of the cards.
  // The mandate's card is listed here although it isn't counted above; the deferred and the
  // undecided card haven't ended.
  assert.deepEqual(
    records.data.rows.map(({ id }) => id),
    ["card-5", "card-2", "card-3"],
  );
});

test("a refund's amount is the first number that its payload gives", () => {
  const after = { refund_amount: 25 };
  assert.equal(refundAmount({ payload: { money: { amount_base: 33, amount: 30 }, after } }), 33);
  assert.equal(refundAmount({ payload: { money: { amount: 30 }, after } }), 30);
  // A string is not taken for a number, so "30" is passed over and the amount comes from `after`.
  assert.equal(refundAmount({ payload: { money: { amount: "30" }, after } }), 25);
  assert.equal(refundAmount({ payload: null }), undefined);
});

test("only refunds that were applied are added up, and never across currencies", () => {
  const refund = (money: ApprovalItem["payload"], state: ApprovalItem["state"] = "applied") =>
    card(1, { kind: "staged_change", state, payload: { kind: "refund", money } });
  // 10 USD counts as it is and 30 EUR by its `amount_base` of 33, which gives 43. The JPY refund
  // has no amount in the base currency and is left out rather than added as 5000.
  const approvals = [
    refund({ amount: 10, currency: "USD" }),
    refund({ amount: 30, currency: "EUR", amount_base: 33 }),
    refund({ amount: 5000, currency: "JPY" }),
    refund({ amount: 70, currency: "USD" }, "pending"),
  ];
  assert.equal(scalarOf("refunds.paid", { approvals }).value, 43);
});

test("a lane shows the newest twenty of its own pending changes", () => {
  const change = (days: number, kind: string, state: ApprovalItem["state"] = "pending") =>
    card(days, { kind: "staged_change", state, payload: { kind } });
  // Made oldest first, from 25 days down to 1, so the query has to sort: the rows must run from
  // card 1 to card 20.
  const refunds = Array.from({ length: 25 }, (_, index) => change(25 - index, "refund"));
  // Each of these is newer than every refund above and would take the first row if its lane, its
  // state or its kind of card were not checked.
  const others = [
    change(0.1, "pause_ad"),
    change(0.2, "refund", "applied"),
    card(0.3, { payload: { kind: "refund" } }),
  ];
  const { rows } = tableOf("changes.pending_after_sales", { approvals: [...refunds, ...others] });
  assert.deepEqual(rows[0], { title: "card 1", kind: "refund", created_at: daysAgo(1), state: "pending" });
  assert.deepEqual([rows.length, rows.at(-1)?.title], [20, "card 20"]);
});

test("a pending change stands in the lane of its trade, unless it only reports", () => {
  // "launch_check" is the kind that only reports, so it may appear in none of the four lanes.
  const kinds = ["discount_code", "community_rules", "kol_payment", "url_redirect", "launch_check"];
  const approvals = kinds.map((kind, index) => card(index + 1, { kind: "staged_change", payload: { kind } }));
  const kindsIn = (lane: string) => tableOf(`changes.pending_${lane}`, { approvals }).rows.map(({ kind }) => kind);
  assert.deepEqual(["store", "social", "kol", "site"].map(kindsIn), [
    ["discount_code"],
    ["community_rules"],
    ["kol_payment"],
    ["url_redirect"],
  ]);
});
