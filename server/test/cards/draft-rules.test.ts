/*
 * Checks the rules for text that leaves and for drafts by calling their functions directly,
 * without a server. Payloads go through `checkOutwardPayload`, and cards carrying its result go on
 * to `outwardRetryOf`, which picks those to hand back to their agent. `KINDS` is shared by the
 * tests that ask what counts as a draft and how a change's result is read back. The last tests
 * cover an action's mandate and the person on whose behalf a card tool runs.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalItem, ApprovalState, ChangeRecord, JsonValue } from "@plenvaro/contracts";
import type { ToolCall } from "@plenvaro/contracts/runs";
import type { ExecutionOptions } from "@plenvaro/txn";
import type { ChangeKinds } from "../../src/cards/change-executor.ts";
import { markDemo } from "../../src/cards/execution/demo-mark.ts";
import { createExecutionFallback } from "../../src/cards/execution/execution-fallback.ts";
import { readbackFor } from "../../src/cards/execution/wiring.ts";
import { isDraftCard, restageHoldReason, type DraftCoverage } from "../../src/cards/outward/draft-coverage.ts";
import { checkOutwardPayload, outwardPartsOf } from "../../src/cards/outward/outward-check.ts";
import { outwardFields } from "../../src/cards/outward/outward-context.ts";
import { outwardRetryOf } from "../../src/cards/outward/outward-retry.ts";
import { createCardToolExecutor, mandateOf, type CardTools } from "../../src/cards/run-support.ts";

/**
 * A fixed time is passed to each check, so no result depends on the day the tests run.
 */
const AT = "2026-03-02T02:00:00.000Z";
const LONG = "Your parcel left our warehouse this morning.";
const PROMISE = "We will refund you $2000.";

/**
 * A kind without `draft` is an ordinary change. With one, `how` tells whether its text can be
 * written again, and `why` fills in the reason for a gap.
 */
const kindOf = (draft?: DraftCoverage) => ({ spec: { id: "test", readback: "verified" }, draft }) as const;
const KINDS: ChangeKinds = new Map([
  ["price", kindOf()],
  ["post", kindOf({ how: "rewriter" })],
  ["article", kindOf({ how: "rerun" })],
  ["ad", kindOf({ how: "gap", why: "有图" })],
]);

test("the outward parts of a payload are its texts that leave, without markup", () => {
  // The first row yields "refund" because the tags inside the word go without leaving a space,
  // while the style rules, the blank text and the note are left out. Only `after` counts in a
  // change, a bare string in `posts` doesn't, and a body within a body is not followed.
  const cases: [JsonValue, string[]][] = [
    [{ body: { subject: "S", text: " ", html: "<style>a{}</style><p>re<b>fund</b>" }, note: "N" }, ["S", "refund"]],
    [{ before: { text: "Old" }, after: { text: "New" } }, ["New"]],
    [{ posts: ["bare", { text: "A", body: { text: "B", body: { text: "too deep" } } }] }, ["A", "B"]],
    [null, []],
  ];
  for (const [payload, parts] of cases) assert.deepEqual(outwardPartsOf(payload), parts);
  // With no outward text the answer is undefined rather than "clean", so callers can tell
  // unchecked from passed.
  assert.equal(checkOutwardPayload({ body: { text: " " } }, AT), undefined);
});

test("a sentence is a duplicate only within one version of one text", () => {
  const kindsIn = (payload: JsonValue) => checkOutwardPayload(payload, AT)?.hits.map(({ kind }) => kind);
  assert.deepEqual(kindsIn({ text: `${LONG} ${LONG}` }), ["duplicate"]);
  // A line of dashes parts two versions of a text, also with spaces around it and Windows line
  // ends, and each version may hold the same sentence.
  assert.deepEqual(kindsIn({ text: `${LONG}\r\n --- \r\n${LONG}` }), []);
  // The plain text and the HTML are two forms of one message, so repeating a sentence across them
  // is expected.
  assert.deepEqual(kindsIn({ body: { text: LONG, html: `<p>${LONG}</p>` } }), []);
});

test("an edit that lost its context is examined against that of the stored card", () => {
  const internal = [{ kind: "tag", text: "bargain hunter" }];
  // These fields come from the card as stored. The edited payload below lacks them, and without
  // this fallback the internal tag would go unnoticed.
  const stored = outwardFields({ outward_context: { internal }, outward_retried: true });
  const text = "As a bargain hunter you may like this.";
  const check = checkOutwardPayload({ text }, AT, stored);
  assert.deepEqual([check?.status, check?.regenerated], ["flagged", true]);
  // The same words are allowed once they are also the product's name, whatever the case of the
  // letters.
  assert.equal(checkOutwardPayload({ text, product_name: "Bargain Hunter" }, AT, stored)?.status, "clean");
});

test("a flagged card goes back to its agent once, and never for a promise alone", () => {
  const card = (id: string, text: string, state: ApprovalState = "pending", outward_retried = false) => {
    // `commitment_known` is empty, so the refund in PROMISE matches no known commitment and gets
    // flagged.
    const payload = { text, ...outwardFields({ commitment_known: [], outward_retried }) };
    return { id, state, outward_check: checkOutwardPayload(payload, AT) };
  };
  const twice = `${LONG} ${LONG} ${PROMISE}`;
  // Each card is held back for one reason: it has only a promise, it is no longer pending, or it
  // was already retried.
  const kept = [card("promise", PROMISE), card("deferred", twice, "deferred"), card("again", twice, "pending", true)];
  // Without this check an undefined retry would prove nothing, since the cards might simply not
  // have been flagged.
  assert.ok(kept.every(({ outward_check }) => outward_check?.status === "flagged"));
  assert.equal(outwardRetryOf(kept), undefined);
  const retry = outwardRetryOf([...kept, card("fresh", twice)]);
  // The first and last lines of the message are cut off. One line is left, about the repeated
  // sentence, though the text holds the promise too.
  assert.deepEqual(
    [retry?.ids, retry?.message.split("\n").slice(1, -1)],
    [["fresh"], [`- 「${LONG}」写了两遍：只留一次`]],
  );
});

test("which cards are drafts, and why one can't be written again", () => {
  // A reason appears only for a draft that can't be written again. A blank outbound draft still
  // counts as a draft, and "daily_plan" is none even with a draft kind in its payload, because the
  // card's own kind is looked at first.
  const cases: [kind: string, payload: JsonValue, isDraft: boolean, reason?: string][] = [
    ["outbound_draft", { body: { text: "Hi" } }, true],
    ["outbound_draft", { body: { text: " " } }, true, "这一类目前不能单张重新审"],
    ["staged_change", { kind: "post" }, true],
    ["staged_change", { kind: "article" }, true, "这一类稿子是 AI 运行出的，重新出稿要交回那件事重跑，先不开"],
    ["staged_change", { kind: "ad" }, true, "这一类目前没有单张重写（有图），先不开"],
    ["staged_change", { kind: "price" }, false],
    ["daily_plan", { kind: "post" }, false],
  ];
  for (const [kind, payload, isDraft, reason] of cases) {
    assert.deepEqual(
      [isDraftCard({ kind, payload }, KINDS), restageHoldReason({ kind, payload }, KINDS)],
      [isDraft, reason],
    );
  }
});

test("a stand-in's success never reads as a real one", async () => {
  const succeed = async () => ({ status: "ok", readback: "verified" }) as const;
  const options = {} as ExecutionOptions;
  // Even when given functions that succeed, live mode reports "failed" and `not_wired`, so a
  // simulated send can't pass for a real one.
  const live = createExecutionFallback("live", { apply: succeed, deliver: succeed });
  assert.partialDeepStrictEqual(await live.deliver({} as ApprovalItem, options), { status: "failed", not_wired: true });
  const local = { spec: { id: "local", readback: "local" } } as const;
  const demo = markDemo({ deliver: succeed, applyChange: succeed }, new Map([...KINDS, ["local", local]]));
  assert.partialDeepStrictEqual(await demo.deliver({} as ApprovalItem, options), { readback: "demo" });
  // "local" keeps its "verified" readback in a demo, while a kind missing from the map is treated
  // like an outside one.
  for (const [kind, readback] of [
    ["price", "demo"],
    ["unknown", "demo"],
    ["local", "verified"],
  ]) {
    assert.partialDeepStrictEqual(await demo.applyChange({ kind } as ChangeRecord, options), { readback }, kind);
  }
  // The kind is verified and the status is "ok", so it is the form of the execution id that turns
  // the readback into "demo".
  assert.equal(readbackFor({ kind: "price" }, { status: "ok", execution_id: "ex_sandbox_1" }, KINDS), "demo");
});

test("an action that says nothing of itself is decided by its holder, and one that can't be read has no mandate", () => {
  // `route_to` is a number here, which is no usable route, so the default "role_holder" takes its
  // place. The empty automation likewise gives the lowest assumptions shown below.
  const config = () => ({ actions: [{ id: "reply", route_to: 7 }], automation: {} });
  assert.deepEqual(mandateOf(config, "reply"), { mandate: { caps: {} }, level: "L1", route_to: "role_holder" });
  assert.equal(mandateOf(config, "refund"), undefined);
  // A config that throws while being read counts as no mandate; the error doesn't reach the
  // caller.
  assert.equal(
    mandateOf(() => assert.fail("revoked"), "reply"),
    undefined,
  );
});

test("a card tool runs for the run's own person, whatever its input says, once the brand has the tools", async () => {
  const brand: { tools?: CardTools } = {};
  // The executor gets a function, not the tools, and asks it on each call. That is why the same
  // executor works once the brand has them.
  const execute = createCardToolExecutor(() => brand.tools);
  const request = { actor: { person_id: "ada", role_id: "support" } } as ToolCall["request"];
  const call = { request, name: "list_cards", input: { person_id: "bob" }, signal: new AbortController().signal };
  assert.deepEqual(await execute(call), { status: "error", reason: "这个品牌没装卡的工具。" });
  brand.tools = { runCardTool: async (...data) => ({ status: "ok", data }) };
  // The person comes from the request's actor. The input is handed on untouched, still naming
  // "bob", but only as data.
  const data = ["ada", "list_cards", { person_id: "bob" }, { role_id: "support" }];
  assert.deepEqual(await execute(call), { status: "ok", data });
});
