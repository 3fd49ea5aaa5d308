/*
 * Tests the question tool and the service behind it, with listeners on "user-questions/request" in
 * the part of the user. The first test goes through the agent loop with scripted tool calls and
 * watches the session's projection. The others call userQuestions.ask directly to see which
 * answers, rejections and callers it turns into errors.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { route, say, startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import { SessionId } from "@quorvane-ai/kiv-session";
import {
  type AnswerBatch,
  userQuestionProjectionDefinition,
  UserQuestionService,
} from "@quorvane-ai/kiv-user-questions";
import * as askUser from "../src/index.ts";

/**
 * Nothing keeps the controller, so this signal never aborts.
 */
const { signal } = new AbortController();
const questions = ["a", "b"].map((id) => ({ id, question: "Which?" }));
/**
 * One answer for each question above: the first picks an option, the second selects nothing and
 * has its own words.
 */
const [a, b] = [
  { id: "a", selected: ["Red"] },
  { id: "b", selected: [], custom: "Mine" },
];

/**
 * All calls go into a single scripted reply. A string stands for raw argument text, which lets a
 * test send arguments that are not valid JSON.
 */
async function start(t: TestContext, ...calls: (string | { questions: typeof questions })[]) {
  const toolCalls = calls.map((args) => ({ name: "ask_user_question", arguments: args }));
  const { root, createAgent } = await startHarness(t, { script: [{ toolCalls }] });
  await root.plugin(UserQuestionService);
  await root.plugin(askUser);
  return { root, agent: await createAgent() };
}

test("the view holds a question while it is open, and only valid answers afterwards", async (t) => {
  const first = { id: "a", question: "Which?", options: [{ label: "Red" }], multi_select: false };
  // The first call's "{" does not parse, so it never reaches the listener and the open questions
  // begin with call-2. That one is answered properly, call-3 gets an answer to only one of its two
  // questions, and call-4 is cancelled.
  const { root, agent } = await start(t, "{", { questions: [first] }, { questions }, { questions });
  const { key, stateSchema } = userQuestionProjectionDefinition;
  const view = () => stateSchema.parse(root.sessionProjections.snapshot(agent.session).values[key]);
  const open: unknown[] = [];
  root.on("user-questions/request", async () => {
    // push returns the new length, so the first and second requests (1 and 2) are answered and the
    // third cancels the agent. Its promise never settles, which leaves the cancellation as the
    // only way for the call to end.
    if (open.push(view().active) < 3) return { answers: [a] };
    agent.cancel({ kind: "user" });
    return new Promise<never>(() => {});
  });
  agent.followup(say("Ask me."));
  await agent.whenIdle();
  assert.deepEqual(open, [
    [
      {
        callId: "call-2",
        questions: [{ id: "a", question: "Which?", options: [{ label: "Red" }], multiSelect: false }],
      },
    ],
    [{ callId: "call-3", questions }],
    [{ callId: "call-4", questions }],
  ]);
  // Only call-2 leaves a trace: call-3's batch lacked an answer to b, and call-4 had none.
  assert.deepEqual(view(), { active: [], settled: [{ callId: "call-2", answers: [a] }] });
});

test("an answerer's batch has to answer each question once", async (t) => {
  const { root, agent } = await start(t);
  // The answers come in the opposite order to the questions, which is accepted and handed back as
  // it is.
  let batch: unknown = { answers: [b, a] };
  root.on("user-questions/request", async () => batch as AnswerBatch);
  const ask = () => root.userQuestions.ask({ questions, agent, signal });
  assert.deepEqual(await ask(), batch);
  for (batch of [
    undefined,
    { answers: [a, a] },
    { answers: [a, b, b] },
    { answers: [a, { id: "b", selected: "x" }] },
  ]) {
    await assert.rejects(ask(), { code: "BAD_ANSWER" });
  }
});

test("a remote answerer's rejection is an error again, and only live roots get to ask", async (t) => {
  const { root, agent } = await start(t);
  // A plain object, not an Error. ask has to reject with the same name, message and code, and keep
  // this object as the cause.
  const rejection = { name: "UserQuestionError", message: "Dismissed", code: "ASK_CANCELLED" };
  root.on("user-questions/request", () => Promise.reject(rejection));
  await assert.rejects(root.userQuestions.ask({ questions, agent, signal }), { ...rejection, cause: rejection });

  // One child shows both refusals: while it lives its subagent origin rules it out, and once
  // disposed of it is refused for no longer being live.
  const meta = { origin: "subagent", parentSession: agent.id } as const;
  const child = await root.agents.create({ sessionId: SessionId("child"), meta, agentOptions: route });
  const ask = () => root.userQuestions.ask({ questions, agent: child.agent, signal });
  await assert.rejects(ask(), { code: "DELEGATED_CALLER" });
  await child.dispose();
  await assert.rejects(ask(), { code: "CALLER_NOT_LIVE" });
});
