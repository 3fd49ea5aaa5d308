/*
 * Runs an agent's turns against a scripted model and checks what the session log, the requests and
 * the inbox hold afterwards. A test usually starts a harness, creates an agent, feeds it through
 * followup, steer or inject, and waits for whenIdle before it reads the log. The model takes one
 * script entry per request, in order, so the length of a script also limits how many requests a
 * test expects. Cases that depend on timing hang listeners on the harness root before the prompt
 * goes out, since an event that has passed can't be waited for any more.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Agent, PreStepDecision, RequestErrorDecision } from "@quorvane-ai/kiv-agent";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { LlmError, type StreamChunk } from "@quorvane-ai/kiv-llm";
import { type SessionEventOf, SessionId } from "@quorvane-ai/kiv-session";
import { addTool, type Harness, requestTexts, route, say, startHarness, story } from "./harness.ts";

/**
 * One reason per ended turn, in log order, so the length is also the number of turns that have
 * ended.
 */
const endsOf = ({ session }: Agent): SessionEventOf<"turn/end">["data"]["reason"][] =>
  session.snapshotEvents().flatMap((event) => (event.type === "turn/end" ? [event.data.reason] : []));

/**
 * Reads the log and not the inbox: a message that still waits or was dropped doesn't show up here.
 */
const userTexts = (agent: Agent): string[] => story(agent.session).filter((line) => line.startsWith("user/message"));

/** Settles when a model begins to answer. */
function firstWord({ root }: Harness): Promise<void> {
  // The listener is registered while this call runs, so call it before the prompt is sent and
  // await the promise afterwards.
  return new Promise((settle) => {
    const stop = root.on("agent/assistant-stream", ({ frame }) => {
      // Other frames, such as "start", come without any text. A test that cancels after a chunk
      // can count on words to keep.
      if (frame.type !== "chunk") return;
      void stop();
      settle();
    });
  });
}

/** Says a word and then nothing more, until the call is aborted. */
async function* fallSilent({ signal }: { signal?: AbortSignal }): AsyncGenerator<StreamChunk> {
  yield { type: "text-delta", index: 0, text: "Well" };
  // Abortion is the only way out, and it rejects with the signal's own reason. A test that scripts
  // this must cancel, or its turn never ends.
  await new Promise((_, fail) => signal?.addEventListener("abort", () => fail(signal.reason), { once: true }));
}

test("a turn: prompt, answer with a tool call, result, answer, all stored before the model is asked", async (t) => {
  const id = SessionId("s0");
  const { adapter, createAgent, storedEvents } = await startHarness(t, {
    script: [
      { text: "Let me look.", toolCalls: [{ name: "read" }] },
      async function* (options) {
        // Asks the store and not the agent's session, because an event may be in memory before it
        // is stored. This second request must find the tool's result there.
        const known = (await storedEvents(id)).map((event) => event.type);
        assert.ok(known.includes("tool/result"), "the model is asked before the log is stored");
        // The count goes into the answer, where the story below shows it: system, user, assistant
        // and tool result make 4.
        yield { type: "text-delta", index: 0, text: `${options.messages.length} messages` };
        yield { type: "finish", reason: { kind: "stop" } };
      },
    ],
    tools: {
      read: async ({ callId }) => {
        // Runs while the tool does, so its own call has to be the last stored event by now. If it
        // isn't, the tool returns other words and the story below differs.
        const last = (await storedEvents(id)).at(-1);
        return last?.type === "tool/call" && last.data.callId === callId ? "contents" : "the call is not on record";
      },
    },
  });
  const agent = await createAgent();
  agent.followup(say("Read it"));
  // There is no await since the followup: the status changes within that call.
  assert.equal(agent.status, "running");
  await agent.whenIdle();
  // The full order of one turn. The prompt is claimed only after the turn has started, and the
  // request's header and context are logged in the first step but not in the second, where neither
  // has changed.
  assert.deepEqual(story(agent.session), [
    "inbox next-turn +",
    "turn/start",
    "inbox next-turn claimed",
    "step/start",
    "system/message You are an AI agent powered by Quorvane Harness.",
    "user/message Read it",
    "request/header",
    "request/context",
    "assistant/message Let me look. tool-call",
    "tool/call read",
    "tool/result contents",
    "step/end",
    "step/start",
    "assistant/message 4 messages",
    "step/end",
    "turn/end completed",
  ]);
  assert.deepEqual(
    adapter.requests[0]?.tools?.map(({ name }) => name),
    ["read"],
  );
});

test("steering reaches the open turn, during a tool call and during the last answer; a followup opens the next", async (t) => {
  // The closures here and in the script use the agent before its declaration is reached. They run
  // only after a prompt is sent, when it is set.
  const steer = (text: string) => () => agent.steer(say(text));
  const { adapter, createAgent } = await startHarness(t, {
    script: [
      { toolCalls: [{ name: "wait" }] },
      async function* () {
        // The model stops right after this, yet the message keeps the turn open for another step,
        // which "That too" answers.
        agent.steer(say("and also"));
        yield { type: "text-delta", index: 0, text: "Done" };
        yield { type: "finish", reason: { kind: "stop" } };
      },
      { text: "That too" },
      { text: "And the next" },
    ],
    tools: {
      wait: () => {
        // Queued before the steering but read after it: a followup waits for a turn of its own,
        // while the steering joins the next step of this one.
        agent.followup(say("next"));
        steer("instead")();
        return "waited";
      },
    },
  });
  const agent: Agent = await createAgent();
  agent.followup(say("first"));
  await agent.whenIdle();
  assert.deepEqual(
    userTexts(agent),
    ["first", "instead", "and also", "next"].map((text) => `user/message ${text}`),
  );
  // Index 1 is the second request, the one that follows the tool call.
  assert.equal(requestTexts(adapter, 1).at(-1), "user: instead");
  // Four requests make two turns: three steps for "first" and its steering, and one for "next".
  assert.equal(endsOf(agent).length, 2);
});

test("injected context waits for the next step, and wakes nobody", async (t) => {
  const { createAgent } = await startHarness(t, { script: [{ text: "Hello" }] });
  const agent = await createAgent();
  agent.inject(say("it rains", "weather"));
  // A followup would have made the agent run by now.
  assert.equal(agent.status, "idle");
  agent.followup(say("Hi"));
  await agent.whenIdle();
  // The injected message is taken along by the turn that the prompt opens, and stands before the
  // prompt because it came first.
  assert.deepEqual(userTexts(agent), ["user/message it rains", "user/message Hi"]);
});

/** Calls back so many microtasks after the first turn has ended. */
function afterFirstTurn({ root }: Harness, microtasks: number, then: () => void): Promise<void> {
  const ended = new Promise<void>((settle) => {
    const stop = root.on("session/event", (_, { type }) => {
      if (type !== "turn/end") return;
      void stop();
      settle();
    });
  });
  // Each link costs one microtask and the callback takes the last. For 3, two empty links follow
  // the end of the turn and the callback runs in the third microtask; for 1 the array is empty and
  // it hangs on the end directly.
  return Array.from({ length: microtasks - 1 })
    .reduce<Promise<void>>((earlier) => earlier.then(() => undefined), ended)
    .then(then);
}

test("a prompt that comes just as a turn ends starts a turn by itself, however that turn went", async (t) => {
  for (const [first, end] of [
    [{ text: "One" }, "completed"],
    [new LlmError("wrong key", "AUTH"), "error"],
  ] as const) {
    // The loop winds down in the microtasks after "turn/end". Trying several distances makes sure
    // there is no gap in which a prompt is queued but nobody wakes for it.
    for (const microtasks of [1, 2, 3, 4]) {
      const harness = await startHarness(t, { script: [first, { text: "Two" }] });
      const agent = await harness.createAgent();
      const asked = afterFirstTurn(harness, microtasks, () => agent.followup(say("again")));
      agent.followup(say("once"));
      // Awaited first because the agent may be idle for a moment between the turns, and only the
      // idleness after the second prompt counts.
      await asked;
      await agent.whenIdle();
      // Even after a failure the new prompt is answered. It came after the end of the turn, unlike
      // one that was already waiting when the request failed.
      assert.deepEqual(
        endsOf(agent).map(({ kind }) => kind),
        [end, "completed"],
        `after ${microtasks} microtasks`,
      );
    }
  }
});

test("a cancellation between two turns opens no turn just to abort it", async (t) => {
  const harness = await startHarness(t, { script: [{ text: "One" }] });
  const agent = await harness.createAgent();
  // One microtask after the first turn's end, "second" is waiting and its turn is about to open.
  const cancelled = afterFirstTurn(harness, 1, () => agent.cancel({ kind: "user" }, { keepInbox: true }));
  agent.followup(say("first"));
  agent.followup(say("second"));
  await cancelled;
  await agent.whenIdle();
  assert.deepEqual(endsOf(agent), [{ kind: "completed" }]);
  // "second" is neither run nor lost, since the cancellation kept the inbox.
  assert.equal(agent.inbox.nextTurn.length, 1);
});

test("a cancellation from a session listener ends the turn and empties the inbox", async (t) => {
  // Each type is a different point within the turn, and the cancellation arrives while that event
  // is being announced.
  for (const type of ["turn/start", "step/start", "request/header", "assistant/message", "tool/call", "tool/result"]) {
    // One answer is enough: after the cancellation no further request may be made.
    const script = [{ toolCalls: [{ name: "read" }] }];
    const { root, createAgent, warnings } = await startHarness(t, { script, tools: { read: () => "contents" } });
    const agent = await createAgent();
    root.on("session/event", (_, event) => {
      if (event.type === type) agent.cancel({ kind: "user" });
    });
    agent.followup(say("first"));
    agent.followup(say("second"));
    await agent.whenIdle();
    // A single end also proves that "second" opened no turn. The type is passed as the message so
    // that a failure names its case.
    assert.deepEqual(endsOf(agent), [{ kind: "aborted", reason: { kind: "user" } }], type);
    assert.deepEqual([agent.inbox.hasPending, warnings], [false, []], type);
  }
});

test("calls that share an id each get a result when they aren't run", async (t) => {
  const call = { type: "tool-call", id: ToolCallId("same"), name: "read", arguments: "{}" } as const;
  async function* twins(): AsyncGenerator<StreamChunk> {
    // Two blocks at different indexes carry the same call, so the id alone can't tell them apart.
    for (const index of [0, 1]) yield { type: "block-end", index, block: call };
    // An answer that was cut off by the token limit doesn't get its calls run, which leaves both
    // to be closed with a result.
    yield { type: "finish", reason: { kind: "max-tokens" } };
  }
  const agent = await (await startHarness(t, { script: [twins] })).createAgent();
  agent.followup(say("Go"));
  await agent.whenIdle();
  // Results that were tracked by id would come to one here.
  assert.equal(story(agent.session).filter((line) => line === "tool/result TOOL_NOT_STARTED").length, 2);
});

test("a model that is done isn't asked again when nothing is left of the steering", async (t) => {
  const harness = await startHarness(t, { script: [{ text: "Done" }] });
  const agent = await harness.createAgent();
  // The first step goes on as usual. Any later one enters with an empty list, which swallows the
  // steering.
  harness.root.on("agent/pre-step", async ({ step }, next): Promise<PreStepDecision> =>
    step === 1 ? next() : { kind: "enter", messages: [] },
  );
  harness.root.on("agent/assistant-stream", ({ frame }) => {
    // Comes while the model answers, so the loop has a reason to begin a second step.
    if (frame.type === "start") agent.steer(say("for a listener, not for the model"));
  });
  agent.followup(say("Go"));
  await agent.whenIdle();
  assert.deepEqual(endsOf(agent), [{ kind: "completed" }]);
  // A second request would repeat the first without anything new to answer, so the turn completes
  // instead.
  assert.equal(harness.adapter.requests.length, 1);
});

test("a prompt opens a turn even if it is taken back before", async (t) => {
  const { createAgent } = await startHarness(t);
  const agent = await createAgent();
  const prompt = say("never mind");
  agent.followup(prompt);
  // The followup has already woken the agent, but its turn hasn't started yet: there was no await
  // in between.
  agent.inbox.remove(prompt.id);
  await agent.whenIdle();
  // The two lines skipped are the prompt's arrival and its removal. The turn has no step, as there
  // is nothing to ask the model.
  assert.deepEqual(story(agent.session).slice(2), ["turn/start", "turn/end completed"]);
});

test("what listeners decide before a step: a refusal, a cancellation, a failure, more messages", async (t) => {
  const { root, createAgent, adapter } = await startHarness(t, { script: [{ text: "Hello" }] });
  const errors: string[] = [];
  root.on("agent/error", ({ error }) => void errors.push(error.code));
  // Every run gets a new agent on the same root, so the listeners and the adapter's record of
  // requests are shared by all four cases.
  const run = async (text: string): Promise<Agent> => {
    const agent = await createAgent();
    agent.followup(say(text));
    await agent.whenIdle();
    return agent;
  };
  // The first message's text picks the case, so one listener can play all of them.
  root.on("agent/pre-step", async ({ agent, messages }, next): Promise<PreStepDecision> => {
    const block = messages[0]?.content[0];
    const text = block?.type === "text" ? block.text : "";
    if (text === "refuse") return { kind: "reject" };
    // Goes on to next() and even adds a message, but the cancellation still decides how the turn
    // ends.
    if (text === "cancel") agent.cancel({ kind: "user" });
    if (text === "fail") throw new LlmError("no worktree", "WORKTREE");
    const decision = await next();
    return decision.kind === "reject" ? decision : { ...decision, messages: [...decision.messages, say("more")] };
  });

  assert.deepEqual(endsOf(await run("refuse")), [{ kind: "blocked" }]);
  assert.deepEqual(endsOf(await run("cancel")), [{ kind: "aborted", reason: { kind: "user" } }]);
  // A refusal and a cancellation are outcomes, not errors, so nothing has been reported up to
  // here.
  assert.deepEqual(errors, []);
  assert.deepEqual(endsOf(await run("fail")), [{ kind: "error", error: { message: "no worktree", code: "WORKTREE" } }]);
  assert.deepEqual(errors, ["WORKTREE"]);
  // All three turns ended before the model was reached, which leaves the only script entry for the
  // last case.
  assert.equal(adapter.requests.length, 0);
  assert.deepEqual(userTexts(await run("enter")), ["user/message enter", "user/message more"]);
});

test("a cancelled answer keeps its words, and what waits is kept or dropped as asked", async (t) => {
  const harness = await startHarness(t, { script: [fallSilent, fallSilent, { text: "Fine" }, { text: "Later" }] });
  const agent = await harness.createAgent();
  const cancelAnswer = async (keepInbox: boolean): Promise<void> => {
    // Has to come before the prompt, or the first chunk could pass unseen.
    const isAnswering = firstWord(harness);
    agent.followup(say("Tell me"));
    await isAnswering;
    // The turn is still open, so this waits in the inbox when the cancellation comes and shows
    // what becomes of it.
    agent.followup(say("Then this"));
    agent.cancel({ kind: "user" }, { keepInbox });
  };

  await cancelAnswer(false);
  await agent.whenIdle();
  assert.equal(agent.inbox.hasPending, false);
  await cancelAnswer(true);
  await agent.whenIdle();
  assert.deepEqual(agent.inbox.nextTurn.length, 1, "what is kept waits for the next wake");
  const last = agent.session.snapshotEvents().findLast((event) => event.type === "assistant/message");
  // The partial answer is stored as a message with a mark, not thrown away.
  assert.equal(last?.data.interrupted, true);

  agent.followup(say("Go on"));
  await agent.whenIdle();
  // Index 3 is the fourth request, and the slice drops the system message. "Then this" occurs
  // once, since the first was dropped with the inbox. The kept one got "Fine" in a turn of its own
  // before "Go on" was sent.
  assert.deepEqual(requestTexts(harness.adapter, 3).slice(1), [
    "user: Tell me",
    "assistant: Well",
    "user: Tell me",
    "assistant: Well",
    "user: Then this",
    "assistant: Fine",
    "user: Go on",
  ]);
});

test("a prompt after a cancellation runs as soon as the cancelled turn has ended", async (t) => {
  const harness = await startHarness(t, { script: [fallSilent, { text: "Now you" }] });
  const agent = await harness.createAgent();
  const isAnswering = firstWord(harness);
  agent.followup(say("first"));
  await isAnswering;
  agent.cancel({ kind: "hook", reason: "enough" });
  // This cancellation empties the inbox, but only of what waited before it. The prompt comes after
  // it and stays, though the old turn hasn't ended yet.
  agent.followup(say("second"));
  await agent.whenIdle();
  const [cancelled, answered] = endsOf(agent);
  assert.deepEqual(cancelled, { kind: "aborted", reason: { kind: "hook", reason: "enough" } });
  assert.deepEqual(answered, { kind: "completed" });
});

test("every call has a result before the next request, also those that were cut short or cancelled", async (t) => {
  const toolCalls = [{ name: "stop" }, { name: "stop" }];
  // The first answer is cut off, so its calls are never run. The second one's are, and the first
  // of them cancels the turn from within.
  const { createAgent } = await startHarness(t, {
    script: [{ toolCalls, finish: { kind: "max-tokens" } }, { toolCalls }, { text: "All answered" }],
    tools: { stop: () => agent.cancel({ kind: "user" }) },
  });
  const agent: Agent = await createAgent();
  const resultsOf = async (prompt: string): Promise<string[]> => {
    // The log's length before the prompt is the index of the first line that the prompt adds to
    // the story.
    const { seq } = agent.session;
    agent.followup(say(prompt));
    await agent.whenIdle();
    return story(agent.session)
      .slice(seq)
      .filter((line) => /^t(ool|urn.end)/.test(line));
  };
  // Without a "tool/call" line the calls were never started, but each is still closed by a result.
  assert.deepEqual(await resultsOf("Write"), [
    "tool/result TOOL_NOT_STARTED",
    "tool/result TOOL_NOT_STARTED",
    "turn/end max-tokens",
  ]);
  // The call that was running counts as aborted, the one behind it as not started.
  assert.deepEqual(await resultsOf("Run"), [
    "tool/call stop",
    "tool/result TOOL_ABORTED",
    "tool/result TOOL_NOT_STARTED",
    "turn/end aborted",
  ]);
  // No results are made up late: the cancelled turn had closed its calls itself.
  assert.deepEqual(await resultsOf("So?"), ["turn/end completed"]);
});

test("calls that can run beside others do, as many as the loop's setting allows", async (t) => {
  const { root, createAgent } = await startHarness(t, {
    script: [{ toolCalls: [{ name: "look" }, { name: "look" }, { name: "look" }] }, { text: "Seen" }],
    loop: { maxParallelToolCalls: 2 },
  });
  addTool(root, "look", () => "seen", true);
  const agent = await createAgent();
  agent.followup(say("Go"));
  await agent.whenIdle();
  const calls = story(agent.session).filter((line) => line.startsWith("tool/"));
  // Two calls start before any result, and the third has to wait for a free place. One at a time
  // would put a result second, and a limit of 3 would put a call third.
  assert.deepEqual(calls.slice(0, 3), ["tool/call look", "tool/call look", "tool/result seen"]);
});

test("a hook that never ends can't hold a cancelled turn up, nor speak after it", async (t) => {
  // Two gates: one tells the test that the hook has been reached, the other holds the hook until
  // the turn is long over.
  const late = Promise.withResolvers<void>();
  const started = Promise.withResolvers<void>();
  const { createAgent, root } = await startHarness(t, {
    script: [{ toolCalls: [{ name: "look" }, { name: "look" }] }, { text: "What now?" }],
    tools: { look: () => "seen" },
  });
  root.on("tools/post-execute", async (_execution, _result, next) => {
    started.resolve();
    await late.promise;
    return next();
  });
  const agent = await createAgent();
  agent.followup(say("Go"));
  await started.promise;
  // Mocked only now, so that everything up to the hook ran on real timers. setImmediate stays real
  // because the waits below need it.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  agent.cancel({ kind: "user" });
  // Gives the loop a round to react to the cancellation, so that a timeout it sets is there to be
  // fired by the next line.
  await new Promise(setImmediate);
  t.mock.timers.runAll();
  await agent.whenIdle();
  // Taken before the hook is let go: whatever it caused to be logged would stand after this
  // position.
  const { seq } = agent.session;
  late.resolve();
  await new Promise(setImmediate);
  assert.deepEqual(story(agent.session).slice(seq), []);
  assert.deepEqual(story(agent.session).slice(-3), ["tool/result TOOL_NOT_STARTED", "step/end", "turn/end aborted"]);
  // The agent is still usable after it has left the hook behind.
  agent.followup(say("Hello?"));
  await agent.whenIdle();
  assert.deepEqual(endsOf(agent).at(-1), { kind: "completed" });
});

test("a result can end the turn, and can tell the model more than the tool said", async (t) => {
  const context = { content: say("the file is new").content, source: { kind: "hook" } };
  const { adapter, createAgent, root } = await startHarness(t, {
    script: [{ toolCalls: [{ name: "submit" }] }, { text: "Hm" }],
    tools: { submit: (execution) => root.tools.concludeTurn(execution) },
  });
  // Doesn't call next, so this decision stands alone. The contexts are for the model and are
  // separate from the tool's own result.
  root.on("tools/post-execute", async () => ({ kind: "accept" as const, additionalContexts: [context] }));
  const agent = await createAgent();
  agent.followup(say("Submit"));
  await agent.whenIdle();
  // A tool result usually leads to another request. Here the tool concluded the turn, so "Hm" is
  // left for the next prompt.
  assert.equal(adapter.requests.length, 1);
  agent.followup(say("And?"));
  await agent.whenIdle();
  // The context wasn't lost with the concluded turn: it reaches the model in the next request,
  // ahead of the new prompt.
  assert.deepEqual(requestTexts(adapter, 1).slice(-2), ["user: the file is new", "user: And?"]);
});

test("a failed request is recorded, and sent again when a listener says so; else the turn ends with its failure", async (t) => {
  const overloaded = new LlmError("overloaded", "SERVER");
  const { root, createAgent, adapter } = await startHarness(t, {
    script: [overloaded, { text: "Here" }, overloaded, { text: "Back" }],
  });
  let retries = 1;
  root.on("agent/request-error", async (_, next): Promise<RequestErrorDecision> => {
    // Good for one retry: the first failure takes the count from 1 to 0 and is retried, the second
    // takes it to -1 and is left to the default.
    retries -= 1;
    return retries < 0 ? next() : { kind: "retry" };
  });
  const told: string[] = [];
  // Notes the last log line at the moment of the report, to pin down when listeners hear of an
  // error.
  root.on("agent/error", ({ agent, error }) => void told.push(`${error.code} ${story(agent.session).at(-1)}`));
  const agent = await createAgent();
  agent.followup(say("Hello"));
  await agent.whenIdle();
  // The failed attempt and the answer share one step, as no step ends or starts between them.
  assert.deepEqual(story(agent.session).slice(-4), [
    "assistant/attempt",
    "assistant/message Here",
    "step/end",
    "turn/end completed",
  ]);

  agent.followup(say("Again"));
  agent.followup(say("and again"));
  await agent.whenIdle();
  assert.deepEqual(endsOf(agent)[1], { kind: "error", error: overloaded.failure });
  // Told once, for the failure that wasn't retried, after the step was closed and before the turn
  // was. The retried one isn't reported here.
  assert.deepEqual(told, ["SERVER step/end"]);
  // One failure, its retry and the second failure. "and again" stays in the inbox instead of
  // running into the same trouble.
  assert.equal(adapter.requests.length, 3, "what waits behind a failure is not thrown after it");
  // The next wake also takes up what was left behind.
  agent.steer(say("now"));
  await agent.whenIdle();
  assert.equal(agent.inbox.hasPending, false);
});

test("an agent follows the model of its options until its first request, and then what was selected", async (t) => {
  const { adapter, createAgent } = await startHarness(t, { script: [{ text: "1" }, { text: "2" }] });
  const options = { provider: "a", model: "old" };
  const agent = await createAgent({
    provider: "a",
    // A getter, so that each read sees the present value of the options and not the one from the
    // agent's creation.
    get model() {
      return options.model;
    },
  });
  options.model = "new";
  assert.equal(agent.model.current()?.model, "new");
  agent.followup(say("Hello"));
  await agent.whenIdle();
  options.model = "newest";
  // The first request has fixed the model, so later changes to the options no longer count. Only a
  // selection does.
  assert.equal(agent.model.current()?.model, "new");
  agent.model.select({ provider: "b", model: "other" });
  agent.followup(say("Hello"));
  await agent.whenIdle();
  assert.deepEqual(
    adapter.requests.map(({ provider, model }) => `${provider}/${model}`),
    ["a/new", "b/other"],
  );

  // With neither provider nor model the turn can't be answered, but the prompt is still logged
  // before the turn fails.
  const lost = await createAgent({});
  lost.followup(say("Hello"));
  await lost.whenIdle();
  assert.deepEqual(userTexts(lost), ["user/message Hello"]);
  assert.equal(endsOf(lost)[0]?.kind, "error");
});

test("maintenance has the agent to itself; prompts that come meanwhile follow", async (t) => {
  const { createAgent } = await startHarness(t, { script: [{ text: "Hello" }, { text: "Hello" }] });
  const agent = await createAgent();
  const job = Promise.withResolvers<string>();
  const outcome = agent.runMaintenance(() => job.promise);
  // Refused at once with a throw, not with a rejected promise.
  assert.throws(() => agent.runMaintenance(() => 1), { message: 'agent "s0" already has active work' });
  agent.followup(say("Hi"));
  // The prompt is accepted, but no turn starts until the job has ended.
  assert.deepEqual(story(agent.session), ["inbox next-turn +"]);
  job.resolve("done");
  assert.equal(await outcome, "done");
  await agent.whenIdle();
  assert.deepEqual(endsOf(agent), [{ kind: "completed" }]);
  // A failing job passes its error on to the caller and must still release the agent, or no turn
  // could ever start again.
  await assert.rejects(
    agent.runMaintenance(() => Promise.reject(new Error("no"))),
    /no/,
  );
  assert.equal(agent.status, "idle");
});

test("the log takes no message that would make it unreadable", async (t) => {
  const { createAgent } = await startHarness(t);
  const agent = await createAgent(route);
  const message = say("once");
  agent.inject(message);
  // The same message would be pending twice, so it is refused although it is meant for another
  // place in the inbox.
  assert.throws(() => agent.inbox.prepend("next-turn", message), /is already pending/);
  // Only the injection was logged. The check comes before the append, since an event can't be
  // taken back.
  assert.equal(agent.session.seq, 1);
});
