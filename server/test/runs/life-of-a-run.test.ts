/*
 * Drives whole runs through a test server whose model answers from a script, and checks what
 * people see on the timeline against what the event log and the recorder keep. A test usually
 * scripts the answers, opens a matter, which starts a run, and waits with settled for the finished
 * timeline. Where timing matters, a Hold keeps an answer or a step open: the test awaits reached,
 * changes something, then calls release. model.received(n) gives the nth request, so its number
 * depends on how many model calls came before.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { Gateway } from "@plenvaro/model-gateway";
import { Hold, type ScriptEntry } from "@quorvane-ai/kiv-llm-client/testing";
import { defineFeature } from "../../src/assembly/feature.ts";
import { stoppedLine } from "../../src/runs/ending/failure-texts.ts";
import { DEFAULT_RUN_TIME_LIMITS } from "../../src/runs/limits/time-limits.ts";
import { recorder } from "../../src/runs/recorder/feature.ts";
import { RUN_ENDS } from "../../src/runs/run-log.ts";
import type { RunEnd } from "../../src/runs/run-part.ts";
import {
  addModelSource,
  dataOf,
  startChildServer,
  startTestServer,
  until,
  type Client,
} from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import {
  brandOf,
  calling,
  holderOf,
  liveOf,
  openMatter,
  promptOf,
  runsOf,
  say,
  settled,
  startWithModel,
  timelineOf,
  toolNamesOf,
  toolsForAll,
} from "./run-kit.ts";

/**
 * An answer that never finishes. The run stays open until something else ends it, such as a stop,
 * an idle limit or a restart.
 */
const STALL = { text: "", end: "stall" } as const;

/**
 * Builds a feature that collects the end of each run in the caller's array. The optional beforeEnd
 * is awaited inside afterRun, which lets a test keep a run in its ending phase while new lines
 * arrive.
 */
function witness(ends: RunEnd[], beforeEnd?: () => unknown) {
  return defineFeature({
    name: "witness",
    runs: {
      async afterRun(_module, end) {
        // Recorded before the wait, so the end is already in the array while beforeEnd still holds
        // the run.
        ends.push(end);
        await beforeEnd?.();
      },
    },
  });
}

test("a brief is answered on the timeline, and the next run has the conversation", async (t) => {
  // The first run uses two answers, the tool call and the reply; the third is left for the second
  // brief.
  const answers = [
    calling("search_items", { query: "desk" }),
    { text: "有一盏灯。\n<next>看看价格</next>" },
    { text: "80 元。" },
  ];
  const { server, owner, model } = await startWithModel(t, answers);
  const { id, run_id } = await openMatter(owner, "有什么灯");
  const timeline = await settled(owner, id);

  // The <next> part is cut out of the shown text and comes back as next_suggestion.
  assert.deepEqual(
    timeline.map(({ kind, text, next_suggestion }) => [kind, text, next_suggestion]),
    [
      ["human_message", "有什么灯", undefined],
      ["run", "AI 开始做这件事了", undefined],
      ["agent_message", "有一盏灯。", "看看价格"],
    ],
  );
  // The first request must carry the company's settings, and only tools that this person may use:
  // draft_reply is offered and read_payroll is not.
  const first = await model.received(1);
  assert.match(promptOf(first), /公司设置与授权/);
  assert.ok(toolNamesOf(first).includes("draft_reply") && !toolNamesOf(first).includes("read_payroll"));
  assert.match(JSON.stringify(first.body.tools), /Finds items/);
  const types = brandOf(server)
    .events.read({ run_id })
    .map(({ type }) => type);
  // Other event types are filtered out, so only the order of run, prompt and tool events is fixed
  // here.
  assert.deepEqual(
    types.filter((type) => /^(run|tool|prompt)\./.test(type)),
    ["run.started", "prompt.assembled", "tool.call", "tool.result", "run.completed"],
  );

  await say(owner, id, "多少钱");
  // Request 3 is the first of the second run. Its prompt must repeat the earlier exchange.
  const prompt = promptOf(await model.received(3));
  assert.match(prompt, /人：有什么灯\n你：有一盏灯。/);
  assert.match(prompt, /进展：有一盏灯/);
  // Two pieces mean one occurrence: the new brief must not also turn up in the history of the
  // conversation.
  assert.equal(prompt.split("多少钱").length, 2);
  await settled(owner, id);
  assert.deepEqual(server.reports, []);
});

test("without a model a run fails at once and says how to add one", async (t) => {
  // No model source is added, so the run has nothing to call and its failure line must point to
  // the settings path.
  const { owner } = await startTestServer(t);
  const last = (await settled(owner, (await openMatter(owner, "你好")).id)).at(-1);
  assert.match(last?.text ?? "", /^没跑成：.*\/v1\/models\/providers/);
  assert.equal(last?.failed?.code, "no_model");
});

test("a provider's failure is told in plain words, and a switch of source in a line", async (t) => {
  const { server, owner, model } = await startWithModel(t, [{ status: 400, message: "unknown field: foo" }]);
  const failed = (await settled(owner, (await openMatter(owner, "你好")).id)).at(-1);
  assert.match(failed?.text ?? "", /^没跑成：/);
  // The provider's own wording, here "foo", must not reach the timeline.
  assert.doesNotMatch(failed?.text ?? "", /foo/);
  await server.waitForEvent("run.failed");

  // From here the first source no longer goes by its former key, and the next run is answered by
  // "spare".
  model.apiKey = "sk-rotated-meanwhile";
  await addModelSource(t, owner, { id: "spare", answers: [{ text: "在的。" }] });
  const timeline = await settled(owner, (await openMatter(owner, "在吗")).id);
  // The first two lines are the brief and the start of the run. The switch of source adds a status
  // line before the answer.
  assert.deepEqual(
    timeline.slice(2).map(({ kind }) => kind),
    ["status", "agent_message"],
  );
});

/**
 * Each row holds a name, the model's second answer, the advice expected in the failure line, and a
 * step to take while the tool is held. The first two obstacles come from the owner's settings, so
 * their scripted answer is empty; the others come from the answer itself and need no step.
 */
const OBSTACLES: [string, ScriptEntry, RegExp, (owner: Client) => Promise<unknown>][] = [
  ["the halt", {}, /松开急停/, (owner) => owner.put("/v1/halt", { scope: "model", on: true })],
  ["a used-up budget", {}, /调高额度/, (owner) => owner.put("/v1/models/defaults", { budget: { per_day: 0.001 } })],
  ["a rejected key", { status: 401, message: "bad key" }, /密钥或登录失效了/, async () => {}],
  ["an empty account", { status: 402, message: "pay" }, /充值/, async () => {}],
  ["a model's refusal", { stop: "refusal" }, /换个说法/, async () => {}],
  ["a request that the provider refuses", { status: 400, message: "no" }, /回得不对劲/, async () => {}],
];

for (const [obstacle, answer, advice, bringAbout] of OBSTACLES) {
  test(`a run that meets ${obstacle} shows what it had found, and says what to do`, async (t) => {
    // Holding the tool guarantees that the obstacle appears after the first model call and before
    // the second, when the run already has something to show.
    const hold = new Hold();
    const { owner } = await startTestServer(t, {
      features: [
        defineFeature({
          name: "slow",
          ...toolsForAll({ search_items: async () => ({ status: "ok", data: await hold.before({})() }) }),
        }),
      ],
    });
    // The reported usage and the source's prices give the first call a cost; without them the
    // daily budget of 0.001 would not be used up.
    const answers = [{ ...calling("search_items", { query: "desk" }), usage: { input: 5000 } }, answer];
    await addModelSource(t, owner, { answers, source: { price_in: 1, price_out: 1 } });
    const { id } = await openMatter(owner, "找灯");
    await hold.reached;
    await bringAbout(owner);
    hold.release();
    // The found data comes just before the failure line, and both must be there.
    const [found, failure] = (await settled(owner, id)).slice(-2).map(({ text }) => text);
    assert.match(failure ?? "", /^没跑成：/);
    assert.match(failure ?? "", advice);
    assert.match(found ?? "", /已经取回的数据[^]*desk/);
  });
}

test("a run asks the model that its matter names, with the effort", async (t) => {
  // The default source has no answers, so the reply can only come from the source named on the
  // matter.
  const { server, owner } = await startWithModel(t, []);
  const other = await addModelSource(t, owner, { id: "other", answers: [{ text: "在的。" }] });
  const matters = (await brandOf(server).use(work)).work;
  const { id } = matters.createMatter({ kind: "project", title: "A matter", participants: [owner.person_id] });
  matters.setModel(id, "other", "high");
  // Without a replacement function the mock still calls the real method and merely records its
  // arguments, which is how the effort can be read below.
  const asked = t.mock.method(Gateway.prototype, "complete");
  await say(owner, id, "在吗");
  await settled(owner, id);
  assert.deepEqual([other.requests.length, asked.mock.calls[0]?.arguments[0].reasoning_effort], [1, "high"]);
});

test("a second brief reaches the model between two steps, as the words of who said it", async (t) => {
  const [hold, ends] = [new Hold(), [] as RunEnd[]];
  // The first answer is held, so the colleague's line arrives while the model request is still
  // open.
  const answers = [hold.before(calling("search_items", { query: "desk" })), { text: "只有红色的。" }];
  const { server, owner, model } = await startWithModel(t, answers, [witness(ends)]);
  const colleague = await server.addPerson();
  const { id } = await openMatter(owner, "找一盏灯");
  (await brandOf(server).use(work)).work.addParticipant(id, colleague.person_id);
  await hold.reached;
  assert.equal((await say(colleague, id, "要红色的")).outcome, "inserted");
  hold.release();

  // The tool result with "Lamp" has to come first and the colleague's line last, directly at the
  // end of the prompt.
  assert.match(promptOf(await model.received(2)), /Lamp[^]*要红色的$/);
  // A single start line shows that the second brief joined the running run instead of starting its
  // own.
  assert.equal((await settled(owner, id)).filter(({ kind }) => kind === "run").length, 1);
  // Both lines keep the id of the person who wrote them.
  assert.deepEqual(ends[0]?.turns, [
    { by: "person", person_id: owner.person_id, text: "找一盏灯" },
    { by: "person", person_id: colleague.person_id, text: "要红色的" },
  ]);
});

test("lines that a run never took, and those that came too late, become one run for each sender", async (t) => {
  // One hold keeps the first model request open, the other keeps the run in its ending, so lines
  // can be sent in each phase.
  const [answering, ending, ends] = [new Hold(), new Hold(), [] as RunEnd[]];
  const answers = [
    answering.before({ status: 400, message: "no" }),
    { text: "第一位的好了。" },
    { text: "第二位的好了。" },
  ];
  const { server, owner, model } = await startWithModel(t, answers, [witness(ends, ending.before({}))]);
  const colleague = await server.addPerson();
  const { id } = await openMatter(owner, "开始");
  (await brandOf(server).use(work)).work.addParticipant(id, colleague.person_id);
  await answering.reached;
  // Inserted into the open run, but the model request then fails, so no model ever reads it. It
  // must not be lost.
  assert.equal((await say(owner, id, "甲一")).outcome, "inserted");
  answering.release();
  await ending.reached;
  // The run is already ending, so new lines are queued instead of inserted.
  assert.equal((await say(colleague, id, "乙一")).outcome, "queued");
  assert.equal((await say(owner, id, "甲二")).outcome, "queued");
  ending.release();

  // Three ends are expected: the failed run, then one for each sender.
  await until(() => ends.length === 3);
  // Lines are grouped by sender, not by arrival: 甲一 and 甲二 share the owner's run although 乙一 was
  // sent between them.
  assert.deepEqual(
    ends.slice(1).map(({ request, turns }) => [request.actor.person_id, turns.map(({ by, text }) => `${by} ${text}`)]),
    [
      [owner.person_id, ["person 甲一", "person 甲二"]],
      [colleague.person_id, ["person 乙一"]],
    ],
  );
  // Request 2 belongs to the owner's run and must not contain the colleague's line.
  assert.doesNotMatch(promptOf(await model.received(2)), /乙一/);
});

test("a leaver's run is stopped, and nobody else's", async (t) => {
  const { server, owner, model } = await startWithModel(t, [STALL, STALL]);
  const leaver = await server.addPerson();
  const [hers, his] = [await openMatter(leaver, "找一盏灯"), await openMatter(owner, "找一张桌子")];
  // Both requests must have reached the model before the member is removed; otherwise her run
  // might not have started yet.
  await model.received(2);

  await dataOf(owner.delete(`/v1/org/members/${leaver.person_id}`));
  await server.advance(0);
  // The leaver's matter has no live run any more, while the owner's still shows the same run id.
  assert.deepEqual([await liveOf(owner, hers.id), (await liveOf(owner, his.id))?.run_id], [null, his.run_id]);
});

test("stopping ends the provider's request, shows what was found and drops what waited", async (t) => {
  // The first answer brings text and a tool call, so there is something to show when the second
  // one stalls.
  const { server, owner, model } = await startWithModel(t, [
    calling("search_items", { query: "desk" }, "先找找。"),
    STALL,
  ]);
  const stranger = await server.addPerson();
  const { id, run_id } = await openMatter(owner, "找一盏灯");
  const stalled = await model.received(2);
  // This line waits for the stalled run. After the stop it must be dropped, not start a run, as
  // the zero count at the end shows.
  await say(owner, id, "再找一张桌子");

  const live = await liveOf(owner, id);
  assert.deepEqual([live?.run_id, live?.text, live?.steps[0]?.status], [run_id, "先找找。", "ok"]);
  assert.match(live?.steps[0]?.text ?? "", /「desk」（官方接口）$/);
  // Someone outside the matter may see that one run is active, but nothing about it.
  assert.deepEqual(await dataOf(stranger.get("/v1/activity")), { runs: 1 });
  // A person outside the matter and one from another brand get the same 404, for reading and for
  // stopping.
  for (const other of [stranger, await server.addBrand()]) {
    assert.equal((await other.get(`/v1/matters/${id}/live`)).status, 404);
    assert.equal((await other.post(`/v1/runs/${run_id}/stop`)).status, 404);
  }

  assert.deepEqual(await dataOf(owner.post(`/v1/runs/${run_id}/stop`, { reason: "不用了" })), { stopped: true });
  // False means that the provider's request was cut off, not left to finish in the background.
  assert.equal(await stalled.answered, false);
  // The last three lines are the reason given, the notice of the stop and the data found so far.
  const [reason, stopped, found] = (await timelineOf(owner, id)).slice(-3).map(({ text }) => text);
  assert.match(reason ?? "", /不用了$/);
  assert.equal(stopped, "这次被停下了：已经查到的部分在下面，点「接着跑」可以接着做。");
  assert.match(found ?? "", /^先找找。\n\n\*\*已经取回的数据\*\*\n- .*「desk」：1 条，如「Lamp "desk"」$/);
  // Stopping a run that has already ended is no error; it reports that nothing was stopped.
  assert.deepEqual(await dataOf(owner.post(`/v1/runs/${run_id}/stop`)), { stopped: false });
  assert.deepEqual(await dataOf(owner.get("/v1/activity")), { runs: 0 });
});

test("a paused run writes no line, not even after a restart", async (t) => {
  const { server, owner, model } = await startWithModel(t, [STALL]);
  const { id, run_id } = await openMatter(owner, "找一盏灯");
  await model.received(1);
  // The result must be true, which shows that there was a live run to pause.
  assert.equal(await (await runsOf(server)).pauseRun(run_id), true);
  await server.restart();
  // The start of the run is still the last line. An interrupted run would have a failure line
  // after the restart; a paused one must not.
  assert.equal((await settled(owner, id)).at(-1)?.kind, "run");
});

test("a silent run is stopped after its role's idle limit", async (t) => {
  const { server } = await startWithModel(t, [STALL]);
  // The limit of one second is set on the role, so the clerk's run ends soon while the server's
  // general limits stay as they are.
  const clerk = await holderOf(server, { thresholds: { run_idle_timeout_seconds: 1 } });
  const last = (await settled(clerk, (await openMatter(clerk, "找一盏灯")).id)).at(-1);
  assert.match(last?.text ?? "", /^这次太久没有动静（.+），被停了，还没拿到可用的结果/);
});

for (const ending of ["kill", "stop"] as const) {
  test(`after a ${ending} in mid-run the matter is told once, and nothing runs again`, async (t) => {
    // The server runs as a child process here, because the test has to kill it without ending
    // itself.
    const server = await startChildServer(t);
    const model = await addModelSource(t, server.owner, { answers: [{ text: "好了。" }, STALL] });
    const done = await openMatter(server.owner, "第一件");
    await settled(server.owner, done.id);
    const cut = await openMatter(server.owner, "第二件");
    await model.received(2);
    await server[ending]();

    // The second restart shows that the failure line is written once, not at each start.
    for (const _start of [1, 2]) {
      await server.restart();
      await server.advance(0);
      const failures = async (id: string) => (await timelineOf(server.owner, id)).filter(({ failed }) => failed);
      const [line, ...more] = await failures(cut.id);
      assert.match(line?.text ?? "", /^没跑成：/);
      // The line belongs to the cut run and is marked as retryable; `more` must be empty.
      assert.deepEqual([line?.failed, line?.run_id, more], [{ code: "interrupted", retryable: true }, cut.run_id, []]);
      assert.deepEqual(await failures(done.id), []);
    }
    // One request for each matter, so no restart sent the cut run to the model again.
    assert.equal(model.requests.length, 2);
  });
}

test("a run that is killed after its answer gets its end in the log, and no line", async (t) => {
  const { server, owner } = await startWithModel(t, []);
  const brand = brandOf(server);
  const matters = (await brand.use(work)).work;
  const actor = { kind: "agent", id: owner.assignment_id } as const;
  // Pairs the last line a run left on the timeline with the end that the log must get from it. Two
  // of them are status lines and differ only in their text and the failed field, so the kind alone
  // cannot tell a cancelled run from a failed one.
  const told = [
    ["run.completed", { kind: "agent_message", text: "好了。" }],
    ["run.cancelled", { kind: "status", text: stoppedLine("idle_timeout", DEFAULT_RUN_TIME_LIMITS, false) }],
    ["run.failed", { kind: "status", text: "没跑成：", failed: { code: "halted", retryable: false } }],
  ] as const;
  // Builds by hand what a kill leaves behind between two writes: the log has run.started and the
  // timeline has the final line, but there is no end event.
  const cases = told.map(([end, line]) => {
    const { id } = matters.createMatter({ kind: "project", title: end, participants: [owner.person_id] });
    const run_id = `run_of_${id}`;
    brand.events.append({ type: "run.started", actor, correlation: { run_id }, payload: {} });
    matters.appendEvent(id, { kind: "run", text: "开始", actor, run_id });
    matters.appendEvent(id, { ...line, actor, run_id });
    return { id, run_id, end };
  });
  // The second restart must find the end already written and add no other.
  await server.restart();
  await server.restart();
  await runsOf(server);
  for (const { id, run_id, end } of cases) {
    const types = brandOf(server).events.read({ run_id, types: [...RUN_ENDS] });
    // Exactly one end event of the right type, and still just two timeline lines: the start and
    // the answer.
    assert.deepEqual([types.map(({ type }) => type), (await timelineOf(owner, id)).length], [[end], 2]);
  }
});

test("a model that never stops calling gets 12 calls, then wraps up", async (t) => {
  const { server, owner, model } = await startWithModel(t, []);
  // Answers each request for which no scripted answer is left. As long as tools are offered it
  // calls one, with a new query each time; the closing text comes only when a request arrives
  // without tools, which is how the run is made to wrap up.
  model.otherwise = ({ body }) =>
    body.tools
      ? calling("search_items", { query: `q${model.requests.length}` })
      : { text: "找到十二盏灯，价格还没查。" };
  const { id, run_id } = await openMatter(owner, "找灯");
  const timeline = await settled(owner, id);

  assert.equal(brandOf(server).events.read({ run_id, types: ["tool.call"] }).length, 12);
  // Reaching the limit counts as completed, not failed; the status tells the difference.
  assert.partialDeepStrictEqual((await server.waitForEvent("run.completed")).payload, { status: "budget_exhausted" });
  assert.equal(timeline.at(-1)?.next_suggestion, "接着做");
  await server.advance(0);
  // The recorder's own store must agree with the event log on the outcome and on the number of
  // calls.
  const { store } = await brandOf(server).use(recorder);
  assert.deepEqual([store.getRun(run_id)?.outcome, store.callsOf(run_id).length], ["budget_exhausted", 12]);
});

test("a card that is claimed twice and never made is retracted, and the recorder has it", async (t) => {
  // The first sentence may stand, but the second claims a card although no tool was called.
  const claim = { text: "我看过订单了。已经出卡，等你审批。" };
  const { server, owner, model } = await startWithModel(t, [claim, claim]);
  const { id, run_id } = await openMatter(owner, "回一下客户");
  const answer = (await settled(owner, id)).at(-1)?.text ?? "";

  // The first claim costs one more model request. When the model repeats it, the text is corrected
  // without a third.
  assert.equal(model.requests.length, 2);
  // Only the false sentence is taken out; the rest of the answer is kept.
  assert.match(answer, /我看过订单了/);
  assert.doesNotMatch(answer, /已经出卡，等你审批/);
  await server.advance(0);
  const { store } = await brandOf(server).use(recorder);
  assert.partialDeepStrictEqual(store.incidentsOf(run_id), [
    { kind: "say_do_selfcheck", self_check: { outcome: "rewritten" } },
  ]);
});

test("only the server's owner changes the run limits, which are stored in their ranges", async (t) => {
  const server = await startTestServer(t);
  const path = "/v1/settings/run-limits";
  const limits = (idle_timeout_seconds: number, max_duration_seconds: number) => ({
    idle_timeout_seconds,
    max_duration_seconds,
  });
  const colleague = await server.addPerson();
  assert.equal((await colleague.put(path, limits(60, 300))).status, 403);
  // Values outside the ranges are moved to the nearest limit instead of being refused: 30 becomes
  // 300, and 1e9 becomes 1800.
  assert.deepEqual(await dataOf(server.owner.put(path, limits(30, 1e9))), limits(300, 1800));
  // The idle limit may not exceed the whole duration, so 900 is cut to 600.
  assert.deepEqual(await dataOf(server.owner.put(path, limits(900, 600))), limits(600, 600));
  await server.restart();
  // The colleague, who was refused the change, may still read the limits, and they survive the
  // restart.
  assert.deepEqual(await dataOf(colleague.get(path)), limits(600, 600));
  // The file holds the corrected values, not the ones that were sent.
  assert.deepEqual(JSON.parse(readFileSync(join(server.dataDir, "run-limits.json"), "utf8")), limits(600, 600));
});
