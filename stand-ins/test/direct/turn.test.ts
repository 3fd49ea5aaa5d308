/*
 * Drives whole runs through the runtime and the gateway against a local model server, and checks
 * the result, the events, the recorded operations and the messages that the model was sent. The
 * script holds one answer for each model request, so the number of answers also states how many
 * steps a run should take. Request 0 carries the opening prompt, and what the runner says about
 * step n is found in request n + 1. Many tests look for text that was held back: shown lists just
 * what reached the person.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { RunResult } from "@plenvaro/contracts/runs";
import { SAY_DO_RETRACTION } from "@plenvaro/contracts/text";
import { anthropicCompatibleProvider } from "@plenvaro/model-gateway";
import { Hold, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { REPEAT_CALL_GENTLE } from "../../src/direct/guards/repeat-call.ts";
import { MODEL_RETRY_STEP, SELF_CHECK_STEP, STEER_STEP, WRAP_UP_STEP } from "../../src/direct/index.ts";
import { COMPACT_PLACEHOLDER } from "../../src/direct/prompt/history.ts";
import { RULE_RETRACTION } from "../../src/direct/replies/rule-promises.ts";
import { calling, model, ORDER, runner, runnerOn } from "./fixture.ts";

const answerOf = ({ outputs }: RunResult): string => outputs.findLast((output) => output.kind === "answer")?.text ?? "";
/**
 * This replaces the whole tools field of the default request, so get_order is allowed only where a
 * test names it.
 */
const allowing = (...allow: string[]) => ({ tools: { allow, side_effect_policy: "executor" as const } });
/**
 * The second sentence claims a card for approval. The self-check looks for such claims and
 * compares them with what the run has really made.
 */
const CLAIM = "订单查过了。我已经出了卡。";

test("a run reads, stages, drafts and answers, and hands in nothing twice", async (t) => {
  // No order is named, so the target must come from the order read just before. The number among
  // the notes is dropped, and the reason becomes the first note.
  const refund = calling("stage_refund", { amount: 12.5, reason: "坏了", notes: [1, "有照片"] });
  // The empty list of recipients is filled with the email of the order, not with the thread's
  // participant.
  const draft = calling("draft_reply", { body: " Hi Ann ", to: [] });
  const reply = "**我已经出了卡**。请过目。";
  const w = await runner(t, [
    { text: "先看订单。", ...calling("get_order") },
    refund,
    refund,
    draft,
    draft,
    { text: reply },
  ]);
  const result = await w.run({
    context: [
      {
        id: "t1",
        kind: "thread",
        content: { subject: "Broken", body: "…", participants: ["x@example.com"], external_id: "m1" },
      },
      { id: "f1", kind: "fact_card", content: "Ships within 3 days. Returns within 30 days." },
    ],
  });
  // Six requests add up to 60 input tokens. All 5 calls count, the two repeated ones too, though
  // they leave no second output. The summary is the headline of the reply, without its markup.
  assert.partialDeepStrictEqual(result, {
    status: "completed",
    summary: "我已经出了卡。",
    usage: { input_tokens: 60, tool_calls: 5 },
  });
  assert.ok(result.usage.cost_base > 0);
  assert.deepEqual(result.outputs, [
    { kind: "staged_change", change_id: "chg_1" },
    { kind: "draft", approval_item_id: "apr_1" },
    { kind: "answer", text: reply },
  ]);
  assert.deepEqual([w.staged.length, w.drafts.length], [1, 1]);
  assert.partialDeepStrictEqual(w.staged[0], {
    target: { type: "order", id: "ord_1" },
    after: 12.5,
    money: { amount: 12.5, currency: "EUR" },
    notes: ["坏了", "有照片"],
  });
  // Everything but the body is filled in by the runner: the subject and the external id from the
  // thread, the citation from the fact card, and the change staged earlier in the same run as a
  // child. The body keeps its outer blanks.
  assert.partialDeepStrictEqual(w.drafts[0], {
    to: ["ann@example.com"],
    subject: "Broken",
    body: " Hi Ann ",
    child_change_ids: ["chg_1"],
    citations: [{ fact_card_id: "f1", quote: "returns within 30 days of delivery" }],
    thread_external_id: "m1",
  });
  // The comparison is partial, so other events may stand between these.
  assert.partialDeepStrictEqual(w.events, [
    { type: "prompt.assembled" },
    { type: "text.delta", text: "先看订单。" },
    { type: "tool.result", provenance_added: [{ type: "order", id: "ord_1" }] },
    { type: "change.staged" },
    { type: "proposal.created", kind: "outbound_draft" },
    { type: "run.completed" },
  ]);
  assert.match(w.lastSent(1), /^<external_data>\n.*ord_1/);
  assert.ok(w.inbox.closed);
});

test("a model that never stops calling a working tool gets 12 calls, then wraps up", async (t) => {
  const w = await runner(t, []);
  // The script is empty, so the server gives this answer to each request, even to the one that
  // asks for a closing text.
  w.server.otherwise = calling("get_order");
  const result = await w.run();
  assert.equal(result.status, "budget_exhausted");
  assert.deepEqual([w.called.length, result.usage.tool_calls], [12, 12]);
  assert.deepEqual(w.notes(WRAP_UP_STEP), ["max_tool_calls"]);
  // Request 3 is the first to carry three results, and the gentle warning is attached to the third
  // of them.
  assert.ok(w.lastSent(3).endsWith(REPEAT_CALL_GENTLE));
  assert.match(w.lastSent(), /^【收尾】/);
  // The model offers only another call at the wrap-up, so the runner writes the closing text
  // itself, from the calls it made.
  assert.match(answerOf(result), /已经做了：订单（共 12 次）。[^]*<next>接着做<\/next>$/);
});

test("each budget ends the run in its own way", async (t) => {
  // Running out of calls still completes when the model can answer from what it read. Running out
  // of turns marks the answer as one to be continued, and a false claim in it is withdrawn all the
  // same. In the last case the closing request fails with a 400, so the runner's own words must
  // do.
  const cases = [
    { budget: { max_tool_calls: 1 }, last: { text: "已付款。" }, status: "completed", says: /^已付款。$/ },
    { budget: { max_turns: 1 }, last: { text: "已付款。" }, status: "budget_exhausted", says: /^已付款。\n<next>/ },
    {
      budget: { max_turns: 1 },
      last: { text: CLAIM },
      status: "budget_exhausted",
      says: new RegExp(SAY_DO_RETRACTION),
    },
    {
      budget: { max_tokens: 15 },
      last: { status: 400, message: "no" },
      status: "budget_exhausted",
      says: /用量到上限[^]*没来得及/,
    },
  ];
  for (const { budget, last, status, says } of cases) {
    const w = await runner(t, [calling("get_order"), last]);
    // The limits are merged here because requestWith would replace the budget as a whole.
    const result = await w.run({ budget: { max_tokens: 1000, max_tool_calls: 12, ...budget } });
    assert.equal(result.status, status);
    assert.match(answerOf(result), says);
  }
});

test("a claimed card is nudged once, and never shown", async (t) => {
  // After the nudge the model may repeat the claim, and the sentence is then replaced; it may take
  // the claim back; or it may really make a draft, and the same words are then true and stay.
  const cases = [
    { next: [{ text: CLAIM }], outcome: "rewritten", reply: `订单查过了。${SAY_DO_RETRACTION}` },
    { next: [calling("get_order"), { text: "没有要批的。" }], outcome: "retracted", reply: "没有要批的。" },
    { next: [calling("draft_reply", { body: "Hi" }), { text: CLAIM }], outcome: "recovered", reply: CLAIM },
  ];
  for (const { next, outcome, reply } of cases) {
    const w = await runner(t, [{ text: CLAIM }, ...next]);
    assert.equal(answerOf(await w.run()), reply);
    assert.match(w.lastSent(1), /^say_do_check/);
    // The first reply was held back until the check was over, so the person sees the final one and
    // no trace of the claim.
    assert.deepEqual(w.shown(), [reply]);
    assert.deepEqual(w.notes(SELF_CHECK_STEP), [`${outcome}|已经出了卡`]);
  }
  // With cards from earlier runs the claim may be true, so there is no nudge, just a note of why.
  const earlier = await runner(t, [{ text: CLAIM }]);
  assert.equal(answerOf(await earlier.run({ prior_cards: true })), CLAIM);
  assert.deepEqual(earlier.notes(SELF_CHECK_STEP), ["prior_cards"]);
});

test("a promised rule is withdrawn, and only a person's words ask for one", async (t) => {
  const promise = { text: "好。以后这类邮件我都会转给小王。" };
  // The model promises the same again after its nudge, so the sentence is replaced by rule.
  const w = await runner(t, [promise, promise]);
  assert.equal(answerOf(await w.run(allowing("propose_message_rule"))), `好。${RULE_RETRACTION}`);
  assert.match(w.notes(SELF_CHECK_STEP)[0] ?? "", /^rewritten\|规则：以后/);

  const text = "以后发票邮件都转给小王";
  // The same words cost a second request only when a person says them: the model is then reminded
  // that a rule was asked for. Words from an inbound message must not set up a rule, so that run
  // ends after one request.
  for (const [turn, steps] of [
    [{ by: "person", person_id: "per_1", text }, 2],
    [{ by: "inbound", text }, 1],
  ] as const) {
    const asked = await runner(t, [{ text: "知道了。" }, { text: "存不了。" }]);
    await asked.run({ ...allowing("propose_message_rule"), turns: [turn] });
    assert.equal(asked.server.requests.length, steps);
  }
});

test("lines that are said during a run reach the model between two steps, also after an answer", async (t) => {
  const w = await runner(t, []);
  // The function runs when the server takes up the answer, so the line arrives while the request
  // is still open. The comma returns the answer after the push.
  const saying = (line: string, answer: object) => () => (w.inbox.lines.push(line), answer);
  w.server.answers.push(saying("用英文", calling("get_order")), saying("再短点", { text: "It is paid." }), {
    text: "Paid.",
  });
  await w.run();
  // The first line comes along with a tool call and follows its result in the next request. The
  // second comes along with an answer, which would otherwise have ended the run; instead there is
  // one more step, and both answers are shown.
  assert.deepEqual([w.lastSent(1), w.lastSent(2)], ["用英文", "再短点"]);
  assert.deepEqual(w.notes(STEER_STEP), ["1", "1"]);
  assert.deepEqual(w.shown(), ["It is paid.", "Paid."]);
});

test("a stop ends the wait for the model, or for a tool, and keeps what was made", async (t) => {
  const hold = new Hold();
  const w = await runner(t, [calling("draft_reply", { body: "Hi" }), hold.before({ text: "late" })]);
  const running = w.run();
  // Without this wait the stop could come before the draft is made, and there would be nothing to
  // keep.
  await hold.reached;
  w.stop.abort("user");
  assert.partialDeepStrictEqual(await running, { status: "cancelled", outputs: [{ approval_item_id: "apr_1" }] });
  assert.deepEqual(w.events.at(-1), { type: "run.cancelled" });
  // The held answer is let go only now, so the run must have ended without it.
  hold.release();

  const stuck = await runner(t, [calling("get_order")], {
    // This promise never settles, so the stop alone can end the wait. stuck is read when the tool
    // is called, by which time it has been assigned.
    callTool: () => new Promise(() => stuck.stop.abort("user")),
  });
  assert.equal((await stuck.run()).status, "cancelled");
  assert.partialDeepStrictEqual(stuck.events, [{ type: "tool.result", status: "error" }]);
});

test("a model that fails, or stays silent, fails the run", async (t) => {
  const down = await runner(t, []);
  // The server is busy for each attempt, so the retries run out. They are noted as progress, and
  // the error is still marked as retryable for the caller.
  down.server.otherwise = { status: 503, message: "busy" };
  assert.partialDeepStrictEqual(await down.run(), {
    status: "failed",
    error: { code: "provider_unavailable", retryable: true },
  });
  assert.match(down.notes(MODEL_RETRY_STEP)[0] ?? "", /HTTP 503/);
  assert.equal(down.events.at(-1)?.type, "run.failed");

  // Blank text is no answer: two such replies fail the run instead of completing it with nothing
  // to read.
  const silent = await runner(t, [{ text: " " }, { text: " " }]);
  assert.partialDeepStrictEqual(await silent.run(), { status: "failed", error: { code: "provider_error" } });
});

test("a reply that only announces work is sent back once", async (t) => {
  const w = await runner(t, [{ text: "好的，我先查一下订单。" }, { text: "已付款。" }]);
  await w.run();
  assert.deepEqual(w.shown(), ["已付款。"]);
});

test("a tool that keeps failing halts the run, and the person reads why", async (t) => {
  // All four calls come in one turn. The third failure in a row halts the run, so the fourth is
  // never carried out and usage shows 3.
  const toolCalls = Array.from({ length: 4 }, () => ({ name: "get_order" }));
  const w = await runner(t, [{ toolCalls }, { text: "店铺连不上。" }], {
    callTool: () => Promise.reject(new Error("shop is down")),
  });
  const result = await w.run();
  assert.equal(result.usage.tool_calls, 3);
  assert.match(w.sent(1).at(-2) ?? "", /repeated_failure: 「订单」已连续 3 次/);
  // The closing request offers no tools, so the model can only explain. Its words don't give the
  // cause, and the runner puts the halt with its reason in front of them.
  assert.equal(w.server.requests[1]?.body.tools, undefined);
  assert.equal(answerOf(result), "我先停手了：「订单」连续 3 次出同一个错——shop is down\n\n店铺连不上。");
});

test("arguments that are no JSON get their denial on the Messages wire too", async (t) => {
  // The arguments break off in the middle. The Messages API carries a call's input as an object
  // and not as text, so this string can't go back as it was written, yet the denial must still
  // reach the model.
  const answers = [{ toolCalls: [{ name: "get_order", arguments: '{"id": ' }] }, { text: "办不了。" }];
  const server = await startModelServer({ answers });
  t.after(() => server.close());
  const w = runnerOn(anthropicCompatibleProvider({ ref: model, baseUrl: server.baseURL, apiKey: () => server.apiKey }));
  assert.equal((await w.run()).status, "completed");
  assert.deepEqual(w.called, []);
  assert.match(JSON.stringify(server.requests[1]?.body.messages), /参数不是合法 JSON/);
});

test("a call that may not run reaches no operation", async (t) => {
  // Being allowed is not enough: draft_reply is on the list below, but the run expects no draft;
  // web_search is too, but the request has no web settings; and ord_unread was not read in this
  // run, so a refund can't be tied to it.
  const cases = [
    [calling("list_orders"), "not_in_allowlist: list_orders"],
    [calling("cancel_order"), "write_external_requires_executor: cancel_order"],
    [calling("draft_reply", { body: "Hi" }), "not_in_allowlist: draft_reply"],
    [calling("stage_refund", { amount: -1 }), "invalid_input：amount"],
    [calling("stage_refund", { amount: 5, order_id: "ord_unread" }), "invalid_input：不知道"],
    [calling("update_table_records", { updates: [] }), "invalid_input：调 update_table_records"],
    [calling("web_search", { queries: ["a"] }), "web_not_enabled"],
    [
      { toolCalls: [{ name: "get_order", arguments: '{"id": ' }] },
      'invalid_input：这次调用的参数不是合法 JSON（原文开头：{"id": ）',
    ],
  ] as const;
  const w = await runner(t, [...cases.map(([call]) => call), { text: "办不了。" }]);
  await w.run({
    ...allowing("cancel_order", "draft_reply", "update_table_records", "web_search", "get_order"),
    expectations: { outputs: ["answer", "staged_change"] },
  });
  // The call of step n is refused in the last message of request n + 1.
  cases.forEach(([, reason], step) => assert.ok(w.lastSent(step + 1).startsWith(`[blocked] ${reason}`), reason));
  assert.deepEqual([w.called, w.staged, w.drafts], [[], [], []]);
});

test("a draft that its channel refuses goes back once, and is then mended by rule", async (t) => {
  // Three attempts reach the channel: the model's first draft, the same draft again after it was
  // sent back, and the mended one, from which the link was removed.
  const bodies: string[] = [];
  const draft = calling("draft_reply", { body: "See https://example.com/x soon" });
  const w = await runner(t, [draft, draft, { text: "没发出去。" }], {
    async createDraft({ body }) {
      bodies.push(body);
      if (body.includes("https")) return { status: "rewrite", reason: "不合规\n有链接" };
      // The draft is created, but direct says what became of sending it, and the model must be
      // told.
      return { status: "ok", data: { approval_item_id: "apr_9", direct: "没发出去" } };
    },
  });
  await w.run();
  assert.match(w.lastSent(1), /channel_guard[^]*有链接/);
  assert.match(w.lastSent(2), /没发出去/);
  assert.deepEqual([bodies.length, bodies.at(-1)], [3, "See soon"]);
  // Each refusal leaves a note with the last line of its reason, so there are two.
  assert.deepEqual(w.notes("channel_guard_rewrite"), ["有链接", "有链接"]);
});

test("old results are cleared from a long history, but never one that the model hasn't read", async (t) => {
  const w = await runner(t, [calling("get_order"), calling("get_order"), { text: "好了。" }], {
    // Each result holds 5,000 characters of filler against a context of 1,000 tokens, so two of
    // them can't both stay.
    callTool: async () => ({ status: "ok", data: { ...ORDER, note: "word ".repeat(1000) } }),
  });
  await w.run({ runtime: { model, context_tokens: 1000 } });
  assert.match(w.lastSent(1), /word/);
  // Request 2 ends with the first result, the second call and the second result. The first was
  // already sent once and gives way; the second is new to the model and must stay, however long it
  // is.
  assert.equal(w.sent(2).at(-3), COMPACT_PLACEHOLDER);
  assert.match(w.lastSent(2), /word/);
});

test("a model that would answer without its grounding is made to read first", async (t) => {
  const w = await runner(t, [{ text: "猜的。" }, { text: "已付款。" }]);
  await w.run({ tools: { ...allowing("get_order").tools, grounding: ["get_order", "not_allowed"] } });
  // The model made no call here. The runner reads the order itself, with the number taken from the
  // thread, and skips the grounding tool that isn't allowed. The guess is withheld, and the model
  // answers again with the result in hand.
  assert.deepEqual(w.called, [{ name: "get_order", input: { order_id: "1001" } }]);
  assert.deepEqual(w.shown(), ["已付款。"]);
});
