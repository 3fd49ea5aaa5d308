/*
 * Tests the pool of scripted approvers against approvals from the real transaction package.
 * `openHouse` gives each test its own clock and a fixed list of random numbers, so waiting times
 * and chances come out exactly. The first two tests drive decisions on cards, and the others ask
 * for verdicts, edits and range checks directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalInput, JsonValue } from "@plenvaro/contracts";
import { createTxn } from "@plenvaro/txn";
import { ActorPool, type ActorSpec } from "../src/approvers/index.ts";

/** Real cards, with a clock that the test moves and random numbers that it chose. */
function openHouse(draws: number[] = []) {
  // Time stands still until a test calls `pass`, so the time stamps below can be compared
  // literally.
  let now_ms = Date.parse("2026-03-02T10:00:00.000Z");
  const clock = { now: () => new Date(now_ms).toISOString() };
  const { approvals } = createTxn({
    clock,
    eventSink: () => undefined,
    // An error that is reported in the background fails the test at once.
    report: (error) => assert.ifError(error),
    directory: { scopeManager: () => "manager", owner: () => "owner" },
    deliver: async () => ({ status: "ok", execution_id: "ex_1" }),
    applyChange: async () => ({ status: "ok", execution_id: "ex_2" }),
    currentOf: () => ({ mandate_hash: "" }),
  });
  // Running out of numbers fails the test. Together with a check that `draws` is empty at the end,
  // this fixes how many numbers the pool takes.
  const random = (): number => draws.shift() ?? assert.fail("one number too many was drawn");
  const pool = new ActorPool({ clock, random, bus: approvals });
  const propose = (payload: JsonValue, over: Partial<ApprovalInput> = {}) =>
    approvals.create({
      workspace_id: "ws_1",
      kind: "outbound_draft",
      title: "An answer",
      summary: "An answer to a customer",
      payload,
      proposer: { kind: "agent", id: "agent_1" },
      subject: { object: { type: "thread", id: "th_1" } },
      evidence: { source_events: [], provenance: { seen: [] } },
      routing: {
        recipients: [{ person: "ada", via: "role_holder" }],
        rule: "role_holder",
        escalation: { after_hours: 24, business_hours: false, chain: [], escalated_at: [] },
        separation_of_duties: false,
      },
      priority: "queue",
      ...over,
    });
  return { approvals, pool, propose, draws, pass: (ms: number) => (now_ms += ms) };
}

test("an approver decides its person's cards, each once it has thought about it", async () => {
  // The first number sets the waiting time, the second decides on an edit: 0.1 lies under the 20
  // percent, 0.5 would not.
  const { approvals, pool, propose, draws, pass } = openHouse([0.5, 0.1]);
  pool.add({ person_id: "ada", policy: { kind: "edit_pct", pct: 20 }, latency: { min: 1000, max: 2001 } });
  // This approver would agree to anything, but the card is routed to "ada", so no decision of
  // "bob" may turn up.
  pool.add({ person_id: "bob", policy: { kind: "always_approve" } });
  const { id } = await propose({ body: "We answer ASAP. ASAP!" });
  // The first pass only queues the card and draws its waiting time, which comes to 1501 ms here.
  await pool.work("ws_1");
  pass(1500);
  await pool.work("ws_1");
  // At 1500 ms the card is one millisecond short of its time.
  assert.deepEqual(pool.decisions(), []);
  pass(1);
  // Two passes at once and a third after them must still leave one decision, not one for each
  // pass.
  await Promise.all([pool.work("ws_1"), pool.work("ws_1")]);
  await pool.work("ws_1");
  assert.deepEqual(pool.decisions(), [
    {
      person_id: "ada",
      item_id: id,
      kind: "outbound_draft",
      at: "2026-03-02T10:00:01.501Z",
      queued_at: "2026-03-02T10:00:00.000Z",
      latency_ms: 1501,
      action: "approve_edited",
      edited: true,
    },
  ]);
  // The correction reaches both places where "ASAP" stands.
  assert.deepEqual(approvals.get(id)?.decision?.edited_payload, {
    body: "We answer as soon as we can. as soon as we can!",
  });
  assert.deepEqual(draws, []);
});

test("a card that can't be decided is skipped, and the next one isn't", async () => {
  const { approvals, pool, propose } = openHouse();
  const spec: ActorSpec = { person_id: "ada", policy: { kind: "edit_pct", pct: 100 } };
  const item = await propose({ body: "Hi" });
  const entry = { queued_at: item.created_at, latency_ms: 0 };
  // A copy with expired deliveries, so that the card itself stays open for the decisions below.
  const expired = {
    ...item,
    deliveries: item.deliveries.map((delivery) => ({ ...delivery, status: "expired" as const })),
  };
  const skipped = await pool.decideOne(approvals, spec, expired, entry, item.created_at);
  assert.deepEqual([skipped.action, skipped.reason], ["skipped", "没有可用的 decision_token"]);

  const approver: ActorSpec = { person_id: "ada", policy: { kind: "always_approve" } };
  await pool.decideOne(approvals, approver, item, entry, item.created_at);
  // The card was already handled by the call before. The second attempt resolves as skipped and
  // carries the error as text, where a rejected promise would stop the pool's caller.
  const again = await pool.decideOne(approvals, approver, item, entry, item.created_at);
  assert.deepEqual([again.action, again.edited, typeof again.error], ["skipped", false, "string"]);
});

test("patterns reject before any other rule speaks", async () => {
  // Two numbers for seven verdicts: just the last two rows draw. With 0 percent even a draw of 0
  // doesn't edit, and with 100 percent 0.999 still does.
  const { pool, propose, draws } = openHouse([0, 0.999]);
  // The pattern "Full refund" has to match across capitals, a line break and extra spaces. The
  // reason quotes the pattern as the rule spells it.
  const item = await propose({ to: ["a@x.test"], body: { text: "A FULL\n  refund" } });
  const patterns = ["coupon", "Full refund"];
  const reject = { action: "reject", reason: "命中驳回规则：Full refund" };
  const approve = { action: "approve" };
  // There is no "ASAP" to correct and `body` is no plain string, so the remark lands in a field of
  // its own.
  const edited_payload = { to: ["a@x.test"], body: { text: "A FULL\n  refund" }, ops_note: "（运营已核对）" };
  const latency_ms = { min: 1, max: 1 };
  const verdicts: [Omit<ActorSpec, "person_id">, unknown][] = [
    [{ policy: { kind: "reject_rules", patterns } }, reject],
    [{ policy: { kind: "reject_rules", patterns: ["coupon"] } }, approve],
    [{ policy: { kind: "edit_pct", pct: 100 }, reject_rules: patterns }, reject],
    [{ policy: { kind: "slow", latency_ms, base: { kind: "reject_rules", patterns } } }, reject],
    [{ policy: { kind: "slow", latency_ms } }, approve],
    [{ policy: { kind: "edit_pct", pct: 0 } }, approve],
    [{ policy: { kind: "edit_pct", pct: 100 } }, { action: "approve_edited", edited_payload }],
  ];
  for (const [spec, verdict] of verdicts) assert.deepEqual(pool.verdict({ person_id: "ada", ...spec }, item), verdict);
  assert.deepEqual(draws, []);
});

test("what no rule corrects gets the remark where a reader finds it", () => {
  const { pool } = openHouse();
  const remark = "\n\n（运营已核对）";
  // The remark goes to `text` and not to `summary`. A list or a number has no place for it and
  // stays as it was. Where a rule did correct something, however deep, no remark is added, and the
  // key "ASAP" keeps its name.
  const payloads: [JsonValue, JsonValue][] = [
    [
      { text: "Hi", summary: "S" },
      { text: `Hi${remark}`, summary: "S" },
    ],
    ["Hi", `Hi${remark}`],
    [["Hi"], ["Hi"]],
    [7, 7],
    [{ ASAP: [{ note: "ASAP" }, 1, null] }, { ASAP: [{ note: "as soon as we can" }, 1, null] }],
  ];
  for (const [payload, edited] of payloads) assert.deepEqual(pool.applyEdits(payload), edited);
});

test("figures that make no sense are refused", () => {
  const { pool } = openHouse();
  // NaN is neither below 0 nor above 100, so a check for those two cases alone would let it
  // through.
  for (const pct of [-1, 100.1, Number.NaN]) {
    const message = "edit_pct 必须在 [0, 100]";
    assert.throws(() => pool.add({ person_id: "ada", policy: { kind: "edit_pct", pct } }), {
      code: "invalid_input",
      message,
    });
  }
  // A refused approver must not stay behind in the pool.
  assert.deepEqual(pool.list(), []);
  const latency = { min: 2, max: 1 };
  // No random numbers were given, so the range has to be refused before one is drawn.
  assert.throws(() => pool.sampleLatency({ person_id: "ada", policy: { kind: "always_approve" }, latency }), {
    message: "latency 范围非法（max < min）",
  });
});
