/*
 * Puts runs that misbehave through the server: models that repeat a draft in the wrong place,
 * reuse call ids or ask for hundreds of calls, and runtimes that pose as somebody else or don't
 * stop. The first tests feed scripted model answers to the server, while the later ones use
 * runtimeOf to put a function in place of the direct runner. What people see is read from the
 * timeline, and what is kept from the event log. Where a test has to look or act in the middle of
 * a run, a Hold keeps the run waiting until it is released.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { AgentRuntime, RunOperations, RunRequest } from "@plenvaro/contracts/runs";
import { Hold, type ScriptEntry } from "@quorvane-ai/kiv-llm-client/testing";
import { defineFeature } from "../../src/assembly/feature.ts";
import { dataOf } from "../../src/testing/index.ts";
import {
  brandOf,
  calling,
  holderOf,
  liveOf,
  openMatter,
  promptOf,
  settled,
  startWithModel,
  timelineOf,
  toolsForAll,
} from "./run-kit.ts";

const BODY = "Hi Kim, the walnut lamp ships on Monday.";
const DRAFT = { to: ["kim@example.com"], subject: "Your lamp", body: BODY };
const DONE = { text: "好了。" };
/**
 * The body is the letter three times over. This call serves the detour through the outward check's
 * findings, where it is made twice.
 */
const repeating = calling("draft_reply", { ...DRAFT, body: `${BODY} `.repeat(3) });
const posting = calling("post_note", DRAFT);

/**
 * Each key completes a test's title, and its value holds the model's answers in order. The
 * letter's text travels a different way in each: in the answer, beside the call, in arguments, or
 * in a refusal. Cutting out the subject leaves two commas in a row, which makes those arguments
 * invalid JSON.
 */
const DETOURS: Record<string, ScriptEntry[]> = {
  "the answer": [calling("draft_reply", DRAFT), { text: `写给 Kim@Example.com：\n> ${BODY}` }],
  "the words beside the call": [calling("draft_reply", DRAFT, `我这样写给 kim@example.com：${BODY}`), DONE],
  "arguments that are no JSON": [
    { toolCalls: [{ name: "draft_reply", arguments: JSON.stringify(DRAFT).replace('"subject":"Your lamp"', "") }] },
    DONE,
  ],
  "a tool that doesn't exist": [calling("preview_reply", { draft: BODY }), DONE],
  "a tool that reads": [calling("search_items", DRAFT), DONE],
  "the findings of the outward check": [repeating, repeating, DONE],
  "a refusal that halts the run": [posting, posting, posting, { text: "" }],
};

for (const [detour, answers] of Object.entries(DETOURS)) {
  test(`a draft doesn't reach the log through ${detour}`, async (t) => {
    // This tool's refusal quotes both the address and the letter, so the reason of an error is one
    // more way into the log.
    const refusing = defineFeature({
      name: "refusing",
      ...toolsForAll({ post_note: async () => ({ status: "error", reason: `Too long for kim@example.com: ${BODY}` }) }),
    });
    const { server, owner } = await startWithModel(t, answers, [refusing]);
    const timeline = await settled(owner, (await openMatter(owner, "起草一封回信")).id);
    assert.equal(timeline.at(-1)?.kind, "agent_message");
    // The text mustn't be kept out of the log at the reader's cost: no mark with this word may
    // show up on the timeline.
    assert.doesNotMatch(JSON.stringify(timeline), /omitted/);
    assert.doesNotMatch(JSON.stringify(brandOf(server).events.read({})), /walnut|kim@/i);
  });
}

test("calls that share an id are steps of their own", async (t) => {
  // Every call carries the id call_0, both within one answer and across two answers.
  const search = (query: string) => ({ id: "call_0", name: "search_items", arguments: { query } });
  const hold = new Hold();
  // The last answer is held back, so the run is still live, with its three searches behind it,
  // when the steps are counted.
  const answers = [{ toolCalls: [search("oak"), search("ash")] }, { toolCalls: [search("elm")] }, hold.before(DONE)];
  const { server, owner, model } = await startWithModel(t, answers);
  const { id, run_id } = await openMatter(owner, "找灯");
  // If the run ends without reaching the hold, the race still finishes, and the count below fails
  // instead of the test waiting for good.
  await Promise.race([hold.reached, settled(owner, id)]);
  assert.equal((await liveOf(owner, id))?.steps.length, 3);
  hold.release();
  await settled(owner, id);
  assert.match(promptOf(await model.received(3)), /oak[^]*ash[^]*elm/);
  const calls = brandOf(server).events.read({ run_id, types: ["tool.call"] });
  // A set drops repeats, so a size of 3 means that the log gave each call an id of its own. Had
  // call_0 been kept, the size would be 1.
  assert.equal(new Set(calls.map(({ payload }) => JSON.stringify(payload).match(/"call_id":"[^"]+"/)?.[0])).size, 3);
});

test("a flood of calls with huge names ends in a wrap-up, and leaves the log small", async (t) => {
  const huge = "x".repeat(100_000);
  const keys = Object.fromEntries(Array.from({ length: 5000 }, (_, n) => [`member_${n}`, n]));
  // The first call has an id and a query of 100,000 characters each. The second has a name of that
  // length, which no tool bears, and 5000 arguments.
  const odd = [
    { id: huge, name: "search_items", arguments: { query: huge } },
    { name: huge, arguments: keys },
  ];
  const flood = Array.from({ length: 500 }, (_, n) => ({ name: "search_items", arguments: { query: `q${n}` } }));
  // One answer asks for 502 calls, the 2 odd ones and 500 searches, and the next answer is the
  // wrap-up.
  const { server, owner } = await startWithModel(t, [{ toolCalls: [...odd, ...flood] }, { text: "查到十盏灯。" }]);
  const { id, run_id } = await openMatter(owner, "找灯");
  assert.equal((await settled(owner, id)).at(-1)?.next_suggestion, "接着做");
  const events = brandOf(server).events.read({ run_id, types: ["tool.call", "tool.result"] });
  // The 502 requested calls leave no more than 24 events of these two types.
  assert.equal(events.length, 24);
  // The huge id alone is longer than this limit, so long values can't have been logged whole.
  assert.ok(JSON.stringify(events).length < 30_000);
});

/** Each run is carried out by `run`, in place of the direct runner. */
function runtimeOf(run: (operations: RunOperations, ...args: Parameters<AgentRuntime["run"]>) => Promise<string>) {
  const usage = { input_tokens: 1, output_tokens: 1, cached_tokens: 0, tool_calls: 0, seconds: 0, cost_base: 0 };
  return defineFeature({
    name: "other-runtime",
    runs: {
      agentRuntime: (_module, operations): AgentRuntime => ({
        name: "other",
        capabilities: () => ({ tool_choice: false, streaming: false, followup: false, seedable: false }),
        health: async () => ({ ok: true, detail: "" }),
        async run(request, ...rest) {
          // The text that `run` resolves to becomes the one output of a completed request.
          // `operations` goes in ahead of the usual arguments, so that `run` can also create
          // drafts.
          const outputs = [{ kind: "answer" as const, text: await run(operations, request, ...rest) }];
          return { request_id: request.id, status: "completed", summary: "", outputs, usage };
        },
      }),
    },
  });
}

const draftOf = (request: RunRequest) => ({ ...DRAFT, request, channel: "email", child_change_ids: [] });

test("a feature's runtime carries out the runs, and what it can't take while it runs starts the next", async (t) => {
  const hold = new Hold();
  const runtime = runtimeOf(async (operations, request) => {
    await hold.before({})();
    // The draft is made in the name of another assignment. The proposer checked below must still
    // be the owner who opened the matter.
    const posing = { ...request, actor: { ...request.actor, assignment_id: "asg_other" } };
    await operations.createDraft(draftOf(posing));
    // The answer begins with the last turn's text, so its first three characters tell which
    // message a run was answering.
    return `${request.turns.at(-1)?.text}：${BODY}`;
  });
  const { server, owner, model } = await startWithModel(t, [], [runtime]);
  const { id } = await openMatter(owner, "第一句");
  await hold.reached;
  // The first run is still held here, so the second message can't join it and is queued for a run
  // that follows.
  assert.partialDeepStrictEqual(await dataOf(owner.post(`/v1/matters/${id}/messages`, { text: "第二句" })), {
    outcome: "queued",
  });
  hold.release();

  const answers = async () => (await settled(owner, id)).filter(({ kind }) => kind === "agent_message");
  assert.deepEqual(
    (await answers()).map(({ text }) => text.slice(0, 3)),
    ["第一句", "第二句"],
  );
  const { cards, events } = brandOf(server);
  assert.equal(cards.list({})[0]?.proposer.id, owner.assignment_id);
  assert.doesNotMatch(JSON.stringify(events.read({})), /walnut/);
  // The scripted model got no request at all, which shows that the feature's runtime took the
  // runner's place.
  assert.equal(model.requests.length, 0);
});

test("a runtime that ignores the stop is given up, and can do nothing afterwards", async (t) => {
  // `late` carries the status of the draft out of the run, whose own answer is no longer awaited
  // by then.
  const [hold, late] = [new Hold(), Promise.withResolvers<string>()];
  // This function never looks at a signal to stop. Once the hold opens it sends text, ends a turn,
  // tries to create a draft and returns an answer, all of it too late.
  const runtime = runtimeOf(async (operations, request, sink) => {
    await hold.before({})();
    sink({ type: "text.delta", text: "还在。" });
    sink({ type: "turn.ended", turn: 1, reason: "completed" });
    late.resolve((await operations.createDraft(draftOf(request))).status);
    return "迟到的回答";
  });
  const { server } = await startWithModel(t, [], [runtime]);
  // Should an assertion fail early, this still lets the waiting run finish.
  t.after(() => hold.release());
  // One second without activity is enough for this holder's run to be given up, so the test
  // needn't wait long.
  const clerk = await holderOf(server, { thresholds: { run_idle_timeout_seconds: 1 } });
  const { id, run_id } = await openMatter(clerk, "找灯");
  // The matter has to settle while the runtime is still stuck. Only after that does the hold open,
  // so whatever the runtime does next comes after the end.
  await settled(clerk, id);
  hold.release();

  assert.equal(await late.promise, "blocked");
  assert.match((await timelineOf(clerk, id)).at(-1)?.text ?? "", /^这次太久没有动静/);
  // The cancellation is still the run's last event, so neither the late text nor the late end of
  // the turn was logged behind it.
  assert.equal(brandOf(server).events.read({ run_id }).at(-1)?.type, "run.cancelled");
});
