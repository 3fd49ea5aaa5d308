/*
 * Pins down how long a card lives, which notice it raises, how its execution is reported and how
 * its tag is spelled. Most tests run a table of cases through one function. Names such as
 * `constructor` and `toString` stand among the cases because a plain lookup would find them on
 * Object.prototype.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApplyRecord, ApprovalState } from "../../src/approval.ts";
import {
  cardExpiryText,
  composeTagKey,
  customCardExpiryDays,
  executionOutcomeOf,
  NOT_WIRED_ERROR_PREFIX,
  noticeRowOf,
  type CardExpiryFacts,
  type NoticeTable,
} from "../../src/cards/index.ts";

test("a card's lifetime is that of its position, subclass, kind or the default, in this order", () => {
  // Null means no expiry, and undefined that no custom lifetime applies. `sales` is null and still
  // beats the reply's 1 day, so a falsy check would be wrong here. A daily report stays null
  // although `desk` says 3.
  const settings = { by_kind: { reply: 1, outbound_draft: 2, default: 5 }, by_position: { sales: null, desk: 3 } };
  const cases: [Omit<CardExpiryFacts, "payload">, number | null | undefined][] = [
    [{ kind: "daily_report", position_id: "desk" }, null],
    [{ kind: "outbound_draft", subclass: "reply", position_id: "sales" }, null],
    [{ kind: "outbound_draft", subclass: "reply", position_id: "constructor" }, 1],
    [{ kind: "outbound_draft", subclass: "other" }, 2],
    [{ kind: "daily_plan" }, undefined],
    [{ kind: "daily_plan", subclass: "other" }, 5],
    [{ kind: "toString" }, 5],
  ];
  for (const [card, days] of cases) {
    assert.equal(customCardExpiryDays(settings, { ...card, payload: {} }), days, JSON.stringify(card));
  }
  assert.equal(customCardExpiryDays(undefined, { kind: "outbound_draft", payload: {} }), undefined);
});

test("a lifetime in words", () => {
  // Below a day the text counts whole hours: 0.0625 days is 1.5 hours and reads as 2, while 0.01
  // days is 0.24 hours and reads as 1, not 0.
  for (const [days, chinese, english] of [
    [null, "不过期", "never"],
    [0.01, "1 小时", "1h"],
    [0.0625, "2 小时", "2h"],
    [1, "1 天", "1 day"],
    [1.25, "1.3 天", "1.3 days"],
    [2, "2 天", "2 days"],
  ] as const) {
    assert.deepEqual([cardExpiryText(days), cardExpiryText(days, "de")], [chinese, english]);
  }
});

test("a card's notice row is found by its kind and then by its form", () => {
  const other = { notice: false, reason: "other" } as const;
  const table: NoticeTable = {
    alert: { forms: { call: ({ who }) => ({ notice: true, todo: `Call ${String(who)}` }) }, other },
  };
  const rowOf = (kind: string, payload: unknown) => noticeRowOf({ kind, payload }, table);
  assert.deepEqual(rowOf("alert", { form: "call", who: "Ada" }), { notice: true, todo: "Call Ada" });
  // Strict `equal` compares objects by identity, so the row must be the table's own `other`, not a
  // copy.
  for (const payload of [null, { form: 7 }, { form: "constructor" }]) assert.equal(rowOf("alert", payload), other);
  assert.deepEqual(rowOf("constructor", {}), { notice: false, reason: "认不出的卡种" });
});

test("what became of a card that was carried out", () => {
  const failedWith = (...errors: string[]) => ({
    attempts: errors.map((error) => ({
      at: "",
      by_executor: "",
      idempotency_key: "",
      result: "failed" as const,
      error,
    })),
  });
  // The last attempt decides. An unwired error followed by "b" gives the reason "b" without
  // `not_wired`; alone, it sets the flag and loses its prefix. A withdrawn card has no outcome
  // even with a failed attempt.
  const cases: [ApprovalState, Partial<ApplyRecord>, object | undefined][] = [
    ["applied", { readback: "verified", outcome_ref: { type: "manual_send", id: "a" } }, undefined],
    ["applied", { readback: "demo" }, { outcome: "demo" }],
    ["applied", { readback: "other" }, { outcome: "unverified" }],
    ["apply_failed", {}, { outcome: "not_done" }],
    ["apply_failed", { not_wired: true }, { outcome: "not_done", not_wired: true }],
    ["apply_failed", failedWith(`${NOT_WIRED_ERROR_PREFIX}a`, "b"), { outcome: "not_done", reason: "b" }],
    ["apply_failed", failedWith(`${NOT_WIRED_ERROR_PREFIX}a`), { outcome: "not_done", reason: "a", not_wired: true }],
    ["withdrawn", failedWith("a"), undefined],
  ];
  for (const [state, apply, outcome] of cases) {
    assert.deepEqual(executionOutcomeOf({ state, apply: { attempts: [], ...apply } }), outcome);
  }
});

test("the levels of a tag join into one key", () => {
  // Blank levels drop out. A level that already holds its parent doesn't repeat it, and the dotted
  // `a.b.c` stands alone without `x` and `y`.
  for (const [l1, l2, l3, key] of [
    ["outbound", "mail", "reply", "outbound.mail.reply"],
    ["outbound", "outbound.mail", "reply", "outbound.mail.reply"],
    [" outbound ", " ", "reply", "outbound.reply"],
    ["x", "y", " a.b.c ", "a.b.c"],
    ["x", undefined, undefined, "x"],
  ] as const) {
    assert.equal(composeTagKey(l1, l2, l3), key);
  }
});
