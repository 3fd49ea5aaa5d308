/*
 * Checks how accepted cards earn an action a higher level, and how a run of unedited approvals
 * makes it eligible for the autopilot. The first half drives a packaged store through its decision
 * records; the autopilot half feeds plain objects to functions that need no store.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { adoptionLowerBound, autopilotOutcomeOf, evaluateAutopilot, type AutopilotOutcome } from "../src/index.ts";
import { packagedStore } from "./store-kit.ts";

test("the lower bound is Wilson's", () => {
  // With every sample accepted, Wilson's bound is n / (n + z²). At z ≈ 1.645 that is 5 / 7.706 =
  // 0.649 and 10 / 12.706 = 0.787. No samples must give 0, not NaN.
  const bounds = [adoptionLowerBound(0, 0), adoptionLowerBound(5, 5), adoptionLowerBound(10, 10)];
  assert.deepEqual(
    bounds.map((bound) => bound.toFixed(3)),
    ["0.000", "0.649", "0.787"],
  );
});

test("replies earn a promotion, each card counting once, and refunds never do", () => {
  const store = packagedStore();
  const { id } = store.grant();
  const accept = (action: string, card: number) =>
    store.recordDecision(id, action, "accepted", { card_id: `${action}${card}` });
  const level = () => store.effectiveConfig(id).automation.reply_customer?.level;
  // `round % 24` accepts each reply card twice, leaving 24 samples from 48 decisions, while the
  // refunds get 48 separate cards and still earn nothing.
  for (let round = 0; round < 48; round += 1) {
    accept("reply_customer", round % 24);
    accept("stage_refund", round);
  }
  assert.throws(() => store.promote(id, "reply_customer"), { code: "conflict" });
  assert.equal(store.suggestPromotion(id, "stage_refund", "low"), undefined);
  assert.throws(() => accept("unknown", 0), { code: "not_found" });

  // The 25th distinct card tips it: by the same formula 24 cards give 0.899 and 25 give 0.902.
  accept("reply_customer", 24);
  assert.equal(store.suggestPromotion(id, "reply_customer")?.samples, 25);
  assert.equal(store.suggestPromotion(id, "reply_customer", "medium"), undefined);
  store.promote(id, "reply_customer");
  assert.deepEqual([level(), store.suggestPromotion(id, "reply_customer")], ["L2", undefined]);
  store.demote(id, "reply_customer", "a complaint");
  assert.equal(level(), "L1");
});

test("only what a person decided counts for the autopilot", () => {
  const outcome = (state: string, decision: object) =>
    autopilotOutcomeOf({
      id: "c",
      updated_at: "t",
      state,
      decision: { by: "ann", action: "approve", ...decision },
    } as never)?.outcome;
  // A mandate's decision and a deferral yield no outcome at all, whereas a failed application
  // does.
  assert.deepEqual(
    [
      outcome("applied", {}),
      outcome("applied", { by: "mandate" }),
      outcome("apply_failed", {}),
      outcome("applied", { edited_payload: {} }),
      outcome("deferred", { action: "defer" }),
    ],
    ["approved", undefined, "failed", "edited", undefined],
  );
});

test("a streak is counted from the newest card", () => {
  const outcomes: AutopilotOutcome[] = ["approved", "edited", "approved", "approved"];
  // The list runs from oldest to newest, so counting starts at c3, takes c2 and stops at the
  // edited c1.
  const history = outcomes.map((outcome, index) => ({ id: `c${index}`, at: `2026-03-0${index + 1}`, outcome }));
  const why = "最近一张你改过才批，要重新连着原样批满 3 张";
  assert.deepEqual(evaluateAutopilot(history, { needed: 3 }), {
    eligible: false,
    streak: 2,
    needed: 3,
    sample_ids: ["c3", "c2"],
    why,
  });
  // A fraction below one still asks for one card.
  assert.deepEqual(evaluateAutopilot(history, { needed: 0.5 }).sample_ids, ["c3"]);
  // `since` is exclusive: c2 bears exactly that date and is left out, so only c3 counts.
  assert.equal(evaluateAutopilot(history, { needed: 3, since: "2026-03-03" }).why, "已经连着原样批了 1 张，还差 2 张");
});
