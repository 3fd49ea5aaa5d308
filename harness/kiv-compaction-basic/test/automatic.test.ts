/*
 * Drives whole conversations against a scripted model and checks when a compaction starts by
 * itself, what it sends, and how the turn goes on after it. A script is used up one entry per
 * model call, summaries included, so its order is the expected order of calls, and one call too
 * many shifts those that follow. The outcome is read from the captured requests, the session's
 * events and the warnings.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import { createNotice } from "@quorvane-ai/kiv-agent";
import { IMAGE_OFFLOAD_REQUIRED_CODE, LlmError, ScriptedAdapter, type ScriptedCall } from "@quorvane-ai/kiv-llm";
import { estimateMessage } from "@quorvane-ai/kiv-token-meter";
import { after, counted, fetching, startConversation, WINDOW, words } from "./conversation.ts";

const summary = { text: "They asked twice." };
/**
 * The wording counts: the overflow trigger recognises this error by its message and not by its
 * code.
 */
const overflow = new LlmError("400 prompt is too long: 10500 tokens > 10000 maximum", "INVALID_REQUEST");
/** Two turns of 3,500 tokens. A third message of 1,000 is one too many. */
const twoTurns = [counted(3500), counted(7100)];

/**
 * The two turns use up `twoTurns`, so `script` begins with the third call, which is `requests[2]`.
 */
async function nearlyFull(...[t, script, config]: Parameters<typeof startConversation>) {
  const conversation = await startConversation(t, [...twoTurns, ...script], config);
  await conversation.say(`First ${words(3500)}`);
  await conversation.say(`Second ${words(3500)}`);
  return conversation;
}

test("the message about to enter counts, and what a summary took is told again before the request", async (t) => {
  const config = { summarizationProvider: "b", summarizationModel: "small" };
  const { root, say, calls, requests, eventsOf, warnings } = await nearlyFull(t, [summary, counted(5000)], config);
  root.on("compaction/restore-context", async (_, next) => [...(await next()), createNotice("rules", "Be brief.")]);
  assert.equal(await say(`Third ${words(1000)}`), "completed");

  assert.equal(calls(), "answer answer compaction answer");
  assert.partialDeepStrictEqual(requests[2], {
    provider: "b",
    model: "small",
    maxTokens: 8192,
    tools: [{ name: "fetch" }],
  });
  assert.match(JSON.stringify(requests[2]?.messages), /First/);
  assert.doesNotMatch(JSON.stringify(requests[2]?.messages), /Second/);
  assert.match(JSON.stringify(requests[3]?.messages), /They asked twice.*Second.*Be brief.*Third/);
  assert.doesNotMatch(JSON.stringify(requests[3]?.messages), /First/);
  // Four calls, but three answers in the log and one header: the summary call leaves neither.
  assert.deepEqual([eventsOf("request/header").length, eventsOf("assistant/message").length, warnings], [1, 3, []]);
});

test("pruning comes first, spares the recent part, and may be enough", async (t) => {
  const script = [counted(100, fetching(4500)), counted(4700, fetching(3500)), counted(5000)];
  const { say, calls, requests } = await startConversation(t, script);
  assert.equal(await say("Fetch both."), "completed");
  // No summary call: pruning the older result made enough room, and the newer one stays whole.
  assert.equal(calls(), "answer answer answer");
  const results = requests[2]?.messages.filter(({ role }) => role === "tool");
  assert.deepEqual(
    results?.map(({ content }) => JSON.stringify(content).includes("pruned")),
    [true, false],
  );
});

test("text that the estimate undercounts is compacted by the provider's count", async (t) => {
  const script = [counted(3000), counted(6000), counted(9000), summary, counted(3500)];
  const { say, calls } = await startConversation(t, script);
  // The scripted counts grow by 3,000 a turn, to 9,000. The next message is only a few characters,
  // so it is the count that makes the compaction due.
  for (let turn = 0; turn < 3; turn += 1) await say("字".repeat(1900));
  await say("Next.");
  assert.equal(calls(), "answer answer answer compaction answer");
});

test("a failed summary is tried once more, then warns; the surface stays and the step goes on", async (t) => {
  // Each failure stands in the script twice, for the first try and the retry. In order: white
  // space beside the reasoning, text ahead of a tool call, a cut-off answer, a summary longer than
  // what it replaces, and a failed call.
  const cases: [ScriptedCall, RegExp][] = [
    [{ reasoning: "Hm.", text: " \n" }, /without text/],
    [{ text: "Let me look first.", ...fetching(1) }, /tool call/],
    [
      { text: "They", finish: { kind: "max-tokens" } },
      /summarization truncated at the token cap \(incomplete checkpoint\)/,
    ],
    [{ text: words(4000) }, /summary is not smaller than the shadowed content \(\d+ estimated framed tokens >= \d+\)/],
    [new LlmError("500 down", "SERVER"), /500 down/],
  ];
  for (const [failure, message] of cases) {
    const { say, calls, session, eventsOf, warnings } = await nearlyFull(t, [failure, failure, counted(8200)]);
    assert.equal(await say(words(1000)), "completed");
    assert.equal(calls(), "answer answer compaction compaction answer");
    assert.equal(session.surface.replaceGeneration, 0);
    assert.equal(warnings.length, 1);
    assert.match(warnings.join(), message);
    assert.match(JSON.stringify(eventsOf("compaction/end").at(-1)?.data.error), message);
  }
});

test("a span that is too long for the summary call is halved", async (t) => {
  // The eight answers count 1,010, 2,020 and so on to 8,080. The ninth turn then makes three
  // calls: the whole span, which is refused, a shorter one, and the answer.
  const script = [
    ...Array.from({ length: 8 }, (_, turn) => counted(1010 * (turn + 1))),
    overflow,
    summary,
    counted(5000),
  ];
  const { say, requests, warnings } = await startConversation(t, script, { thresholdRatio: 0.85 });
  for (let turn = 0; turn < 9; turn += 1) await say(words(1000));
  const [whole = 0, half = 0] = requests.filter(({ purpose }) => purpose).map(({ messages }) => messages.length);
  // Not exactly one half, since the closing request is in both calls: 10 messages and the request
  // make 11, 5 and the request make 6, or 0.55.
  assert.ok(half > 0 && half < 0.7 * whole, `${half} of ${whole}`);
  assert.deepEqual(warnings, []);
});

test("a conversation of several windows is summarised piece by piece", async (t) => {
  const { root, session, say, eventsOf } = await startConversation(
    t,
    Array.from({ length: 40 }, () => counted(100)),
  );
  for (let turn = 0; turn < 40; turn += 1) await say(words(1000));
  // Judges each call by its own request, and answers the step as well as the summaries. The turn
  // can therefore complete only with a request that fits the window.
  const withinWindow: ScriptedCall = (options) => {
    const fits = options.messages.reduce((sum, message) => sum + estimateMessage(message), 0) <= WINDOW;
    return new ScriptedAdapter([fits ? summary : overflow]).stream(options);
  };
  // The script of the model that has answered so far is used up: it can't summarise, as when its key is gone.
  const script = Array.from({ length: 40 }, () => withinWindow);
  root.llm.registerAdapter(["small"], new ScriptedAdapter(script, { context: { contextWindow: WINDOW } }));
  session.append("model/selection", { provider: "small", model: "m" });
  assert.equal(await say("Go on."), "completed");
  assert.ok(eventsOf("compaction/summary").length >= 4);
});

test("a summary call with too many images is made again without the oldest", async (t) => {
  const tooMany = new LlmError("too many images", IMAGE_OFFLOAD_REQUIRED_CODE, { offloadImages: 1 });
  const script = [...twoTurns, tooMany, summary, counted(5000)];
  // Ordinary retries are off, so the second call must come from the recovery for images. One start
  // and one summary event show that it stays inside the same compaction.
  const { say, requests, eventsOf } = await startConversation(t, script, { compactionRetries: 0 });
  const attachment = {
    attachmentId: `sha256:${"0".repeat(64)}`,
    mediaType: "image/png",
    bytes: 9,
    width: 9,
    height: 9,
  };
  await say(words(3500), { type: "image", attachment });
  await say(words(3500));
  await say(words(1000));
  assert.match(JSON.stringify(requests[3]?.messages), /"offloaded":true/);
  assert.deepEqual([eventsOf("compaction/start").length, eventsOf("compaction/summary").length], [1, 1]);
});

test("after an overflow the request is sent again only if the surface shrank, and only once", async (t) => {
  const down = new LlmError("500 down", "SERVER");
  // In turn: the summary shortens the request, which goes out again and succeeds; the second
  // sending is refused too and the turn ends; both summaries fail, so nothing is sent again; the
  // error is no overflow, so nothing is compacted.
  const cases: [script: ScriptedCall[], calls: string, ending: string][] = [
    [[overflow, summary, counted(4000)], "answer compaction answer", "completed"],
    [[overflow, summary, overflow], "answer compaction answer", "error"],
    [[overflow, down, down], "answer compaction compaction", "error"],
    [[down], "answer", "error"],
  ];
  for (const [script, expected, ending] of cases) {
    const { root, say, calls, requests } = await nearlyFull(t, script);
    root.on("compaction/restore-context", async () => [createNotice("rules", "Be brief.")]);
    assert.deepEqual([await say("Third"), calls()], [ending, `answer answer ${expected}`]);
    // Here the user's message is already in the log when the compaction runs, so the notice comes
    // after it, unlike in the first test.
    if (ending === "completed") assert.match(JSON.stringify(requests.at(-1)?.messages), /They asked.*Third.*Be brief/);
  }
});

test("one result that is larger than the window doesn't end the session", async (t) => {
  // All that is older is one short message, which no summary can beat.
  const script = [counted(100, fetching(12_000)), summary, overflow, summary, counted(1500)];
  // With no retries, each of the two compactions makes one summary call. Neither can win any room,
  // so only pruning shortens the refused request.
  const { say, requests } = await startConversation(t, script, { compactionRetries: 0 });
  assert.equal(await say("Fetch."), "completed");
  assert.match(JSON.stringify(requests.at(-1)?.messages.at(-1)), /pruned/);
});

test("a recent result in Chinese is pruned after an overflow, though its estimate fits the window", async (t) => {
  const script = [counted(3500), counted(3600, fetching(3000, "四个汉字")), overflow, summary, counted(5500)];
  const { say, requests } = await startConversation(t, script);
  await say(words(3500));
  assert.equal(await say("Fetch."), "completed");
  assert.match(JSON.stringify(requests.at(-1)?.messages.at(-1)), /pruned/);
});

test("a cancelled turn ends its compaction before it ends itself", async (t) => {
  const called = Promise.withResolvers<void>();
  const stall = after(({ signal }) => (called.resolve(), once(signal as AbortSignal, "abort")), summary);
  const { say, agent, session, warnings } = await nearlyFull(t, [stall, summary, counted(5000)]);
  // Not awaited yet: the summary call hangs until the cancel, and the cancel has to wait until
  // that call has begun.
  const ending = say(words(1000));
  await called.promise;
  agent.cancel({ kind: "user" });
  assert.equal(await ending, "aborted");
  const types = session.snapshotEvents().map(({ type }) => type);
  // The end must follow the start even on a cancel, as an open start is the lock. The next turn
  // can then compact, which brings the generation to 1.
  assert.deepEqual(types.slice(-3), ["compaction/start", "compaction/end", "turn/end"]);
  assert.deepEqual([await say(words(1000)), session.surface.replaceGeneration, warnings], ["completed", 1, []]);
});

test("before a switch to a smaller model, the old one summarises", async (t) => {
  const { root, session, say, requests } = await nearlyFull(t, [summary]);
  const small = new ScriptedAdapter([counted(3700)], { context: { contextWindow: 6000 } });
  root.llm.registerAdapter(["small"], small);
  // The step now goes by the selected model's window of 6,000, for which the two old turns are too
  // much.
  session.append("model/selection", { provider: "small", model: "m" });
  assert.equal(await say("Third"), "completed");
  assert.equal(requests.at(-1)?.purpose, "compaction");
  assert.match(JSON.stringify(small.requests[0]?.messages), /They asked twice/);
});

test("a policy that can't be applied to a model warns once", async (t) => {
  // The due size is worked out before anything is compared, so more than one step meets the fault.
  // Later warnings are held back because the model's key was noted at the first.
  for (const config of [{ headroomTokens: 10_000 }, { retainTokens: 8000 }]) {
    const { say, calls, warnings } = await nearlyFull(t, [counted(8200)], config);
    await say(words(1000));
    assert.deepEqual([calls(), warnings.length], ["answer answer answer", 1]);
    assert.match(warnings.join(), /a\/m: .*lower/);
  }
});
