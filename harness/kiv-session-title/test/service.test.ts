/*
 * Runs the session-title service beside a real agent loop whose model is scripted, and checks
 * which title events end up in a session's log. Each test calls `start`, sends prompts with `say`,
 * and answers title requests by hand through `calls`. A test can therefore place an answer before
 * or after a later prompt, a rename or a disposal. The outcome is read back through `titles` and
 * the collected `warnings`.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settled } from "node:timers/promises";
import { format } from "node:util";
import { AgentRegistry } from "@quorvane-ai/kiv-agent";
import { AgentLoop } from "@quorvane-ai/kiv-agent-loop";
import { createUserMessage, LlmRuntime, ScriptedAdapter } from "@quorvane-ai/kiv-llm";
import { SessionId, type SessionMeta, SessionSeq, SessionStore } from "@quorvane-ai/kiv-session";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SystemPrompt } from "@quorvane-ai/kiv-system-prompt";
import { ToolsService } from "@quorvane-ai/kiv-tools";
import { Context } from "@quorvane-ai/trellon";
import {
  type SessionTitleConfig,
  SessionTitleInvalidError,
  SessionTitleProviderId,
  SessionTitleService,
  type TitleProvider,
  type TitleRequest,
  type TitleResult,
} from "../src/index.ts";

/**
 * The fallback limit has to stay within `maxTitleBytes`: the last test raises it to 25, one above
 * 24, and is refused.
 */
const LIMITS = { fallbackMaxWords: 3, fallbackMaxBytes: 20, maxTitleBytes: 24 };
const ROUTE = { provider: "a", model: "m" };

const message = (text: string, kind = "user") =>
  createUserMessage({ content: [{ type: "text", text }], source: { kind } });

/** An agent whose model answers at once, and the calls of providers, which answer when the test says so. */
async function start(t: TestContext, meta: SessionMeta = {}) {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  const warnings: string[] = [];
  // Warnings are kept as formatted text, so a test can match them or show that there were none.
  root.logger = { ...root.logger, warn: (...values: unknown[]) => void warnings.push(format(...values)) };
  for (const plugin of [
    SessionStore,
    SessionProjectionRegistry,
    LlmRuntime,
    SystemPrompt,
    AgentRegistry,
    ToolsService,
    AgentLoop,
  ]) {
    await root.plugin(plugin as typeof SessionStore);
  }
  const service = root.plugin(SessionTitleService, LIMITS);
  await service;
  // These replies serve the agent's own turns, not titles. No test here sends more than three
  // prompts through `say`, so five are enough.
  root.llm.registerAdapter(["a"], new ScriptedAdapter(Array.from({ length: 5 }, () => ({ text: "Done." }))));
  const { agent } = await root.agents.create({ sessionId: SessionId("s"), meta, agentOptions: ROUTE });
  const { session } = agent;
  const calls: (TitleRequest & { answer(title: string, more?: Partial<TitleResult>): Promise<void> })[] = [];

  return {
    root,
    service,
    session,
    calls,
    warnings,
    // Other events map to an empty list, which `flatMap` drops. What remains reads like "fallback:
    // Fix the build", in log order.
    titles: () =>
      session
        .snapshotEvents()
        .flatMap(({ type, data }) => (type === "session/title" ? `${data.source.kind}: ${data.title}` : [])),
    say: async (text: string, kind?: string) => {
      agent.followup(message(text, kind));
      await agent.whenIdle();
      // An idle agent doesn't mean that the title work has run. One pass of the event loop lets
      // pending promise callbacks finish before the test looks.
      await settled();
    },
    register: (automatic: TitleProvider["automatic"], id = "namer") =>
      root.sessionTitle.register({
        id: SessionTitleProviderId(id),
        automatic,
        // The promise stays pending until the test calls `answer`, which is how a call is kept
        // running across other steps.
        generate: (request) =>
          new Promise((resolve) => {
            const messageSeqs = request.messages.map(({ seq }) => seq);
            // By default an answer names every message of its request. `more` is spread last, so a
            // test can override the title or the seqs with faulty ones. Waiting on `settled` gives
            // the service time to take the result or drop it.
            calls.push({ ...request, answer: (title, more) => (resolve({ title, messageSeqs, ...more }), settled()) });
          }),
      }),
  };
}

test("the first prompt with visible text gives the fallback, once", async (t) => {
  const { root, session, say, titles } = await start(t);
  await say("A notice of a plugin", "reminder");
  // A zero-width space is a prompt without visible text, so there is still nothing to make a title
  // from.
  await say("\u200B");
  assert.equal(await root.sessionTitle.ensureFallback(session), undefined);
  // Appended straight to the log, so no agent turn runs between the prompt and the two calls
  // below.
  const { seq } = session.append("user/message", message("Fix the\nbuild of the site"), { surfaceOp: "append" });
  // Both calls start before either is awaited. They must yield equal titles and leave a single
  // event in the log.
  const [one, other] = await Promise.all([1, 2].map(() => root.sessionTitle.ensureFallback(session)));
  await say("And the tests");
  assert.deepEqual(titles(), ["fallback: Fix the build"]);
  assert.deepEqual([one?.messageSeqs, other, root.sessionTitle.get(session)], [[seq], one, one]);
});

test("a provider of all prompts is asked at each, also without a new header, and only its latest answer counts", async (t) => {
  const { root, session, say, register, calls, titles, warnings } = await start(t);
  register("all-prompts");
  await say("First");
  await say("Second");
  // The second prompt arrived while the first call was unanswered, so the first signal is aborted
  // and the new request carries both prompts.
  assert.deepEqual(
    calls.map(({ messages, route, signal }) => [messages.map(({ text }) => text), route, signal.aborted]),
    [
      [["First"], ROUTE, true],
      [["First", "Second"], ROUTE, false],
    ],
  );
  // The line break becomes a space and the text is cut at 24 bytes, which ends it at "longer t".
  await calls[1]?.answer("A title that is\nlonger than it may be", { model: ROUTE });
  // The superseded call answers last, yet it neither replaces the title nor costs a warning.
  await calls[0]?.answer("Stale");
  assert.deepEqual([titles(), warnings], [["fallback: First", "provider: A title that is longer t"], []]);
  assert.deepEqual(root.sessionTitle.get(session)?.source, { kind: "provider", provider: "namer", model: ROUTE });
});

for (const [meta, asked] of [
  [{}, 1],
  [{ origin: "subagent" }, 0],
] as const) {
  test(`a provider of first prompts is asked ${asked} times about a session with ${JSON.stringify(meta)}`, async (t) => {
    const { say, register, calls, titles } = await start(t, meta);
    register("first-prompt");
    await say("First");
    await say("Second");
    // The second prompt starts no further call, and it doesn't cancel the first one either: "In
    // time" is still accepted below.
    assert.deepEqual([calls.length, titles()], [asked, ["fallback: First"]]);
    await calls[0]?.answer("In time");
    // For the subagent there is no call to answer, so the fallback stays the only title.
    assert.equal(titles().length, 1 + asked);
  });
}

test("a fork's first prompt gets the fallback, and no call of a provider of first prompts", async (t) => {
  const { root, session, say, register, calls } = await start(t);
  register("first-prompt");
  // This turn gives the source a request header, which is copied into the fork below, without
  // giving it a prompt that counts for a title.
  await say("A notice of a plugin", "reminder");
  const header = session.snapshotEvents().find((event) => event.type === "request/header") ?? assert.fail();
  const fork = root.sessions.fork(session);
  await root.sessions.publish(fork);
  fork.append("user/message", message("First"), { surfaceOp: "append" });
  fork.append("request/header", header.data);
  // Gives a provider call the time to start, so that a count of zero means that none was made.
  await settled();
  assert.deepEqual([calls.length, root.sessionTitle.get(fork)?.title], [0, "First"]);
});

test("a rename holds against a running call and later prompts, until a refresh", async (t) => {
  const { root, session, say, register, calls, titles } = await start(t);
  register("all-prompts");
  await say("First");
  assert.throws(() => root.sessionTitle.rename(session, " \u0007 "), SessionTitleInvalidError);
  // `session.seq` is the seq that the next event will get, so the rename's event is the last one
  // in the log.
  assert.equal(root.sessionTitle.rename(session, " Mine\n").eventSeq, session.seq - 1);
  await calls[0]?.answer("Late");
  await say("Second");
  assert.deepEqual([calls.length, titles()], [1, ["fallback: First", "user: Mine"]]);

  // Not awaited yet: the refresh can't finish before the provider answers, and that happens two
  // lines further down.
  const refreshed = root.sessionTitle.refresh(session);
  await settled();
  await calls[1]?.answer("Fresh");
  assert.deepEqual([(await refreshed)?.title, calls[1]?.messages.length, calls[1]?.route], ["Fresh", 2, ROUTE]);
  // A session with the id "s" is live, but this is another object with the same id. Being live
  // belongs to the object, not to the id.
  assert.throws(() => root.sessionTitle.rename(root.sessions.prepare(session.id), "Other"), /"s" is not live/);
});

test("a provider can be replaced while its disposal waits for its call, whose result is dropped", async (t) => {
  const { say, register, calls, titles, warnings } = await start(t);
  // With `setTimeout` mocked and never advanced, no time limit built on it can end the disposal
  // early. `settled` uses `setImmediate` and still works.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const dispose = register("all-prompts", "old");
  await say("First");
  assert.throws(() => register("all-prompts", "new"), /provider "old" is already registered/);
  let isDisposed = false;
  const disposal = dispose().then(() => (isDisposed = true));
  // Succeeds although `disposal` is still pending: the place is free as soon as `dispose` is
  // called, not when it resolves.
  register("all-prompts", "new");
  await say("Second");
  assert.equal(isDisposed, false);
  assert.match(String(calls[0]?.signal.reason), /provider "old" was disposed/);
  // Ends the old call, which is what the disposal was waiting for. Its title must not show up in
  // the log.
  await calls[0]?.answer("Old");
  await disposal;
  await calls[1]?.answer("New");
  assert.deepEqual([titles(), warnings], [["fallback: First", "provider: New"], []]);
});

test("a provider that never ends its call doesn't hold up its disposal for good", async (t) => {
  const { say, register } = await start(t);
  const dispose = register("first-prompt");
  await say("First");
  // Nobody answers the call, so the disposal has to give up waiting by itself. Otherwise this test
  // would never end.
  await dispose();
});

test("a call is aborted without a warning when its session or the service goes", async (t) => {
  for (const gone of ["session", "service"]) {
    const { root, service, session, say, register, calls, titles, warnings } = await start(t);
    register("first-prompt");
    await say("First");
    // Awaited only after the late answer, since the ending may itself wait for the running call.
    const ending = gone === "session" ? root.sessions.detach(session) : service.dispose();
    await settled();
    assert.equal(calls[0]?.signal.aborted, true);
    await calls[0]?.answer("Late");
    await ending;
    assert.deepEqual([titles(), warnings], [["fallback: First"], []]);
  }
});

test("a result that can't be accepted costs a warning", async (t) => {
  const { say, register, calls, titles, warnings } = await start(t);
  register("all-prompts");
  // In turn: a title with no visible text, a result that names no messages, and one that names a
  // seq that no prompt has.
  for (const fault of [{ title: "\u0007" }, { messageSeqs: [] }, { messageSeqs: [SessionSeq(999)] }]) {
    await say("First");
    await calls.at(-1)?.answer("Title", fault);
    // `pop` empties the list, so each round can only match its own warning.
    assert.match(
      warnings.pop() ?? "",
      /^session "s": automatic title generation failed: session-title provider "namer"/,
    );
  }
  assert.deepEqual(titles(), ["fallback: First"]);
});

test("bad limits and bad providers are refused", async (t) => {
  for (const [config, fault] of [
    [undefined, /configuration is required/],
    [{ ...LIMITS, fallbackMaxWords: 1.5 }, /fallbackMaxWords must be a positive integer/],
    [{ ...LIMITS, fallbackMaxBytes: 25 }, /fallbackMaxBytes must not exceed maxTitleBytes/],
  ] as const) {
    assert.throws(() => new SessionTitleService(new Context(), config as SessionTitleConfig), fault);
  }
  const { root } = await start(t);
  // Each entry passes the checks that the entries before it fail, so each one reaches a different
  // message.
  for (const [provider, fault] of [
    [null, /must be an object/],
    [{ id: "" }, /id must be a non-empty string/],
    [{ id: "x", automatic: "always" }, /automatic mode is invalid/],
    [{ id: "x", automatic: "all-prompts" }, /"x" requires generate\(\)/],
  ] as const) {
    assert.throws(() => root.sessionTitle.register(provider as unknown as TitleProvider), fault);
  }
});
