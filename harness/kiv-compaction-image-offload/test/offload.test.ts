/*
 * Exercises image offloading directly on a session and through the two error events that ask for
 * it. The session holds plain user messages and no model is involved, so the events are raised by
 * hand with a fallback that stands for "not repaired". What was offloaded is read from the log.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { type ContentBlock, createUserMessage, IMAGE_OFFLOAD_REQUIRED_CODE, LlmError } from "@quorvane-ai/kiv-llm";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { Context } from "@quorvane-ai/trellon";
import * as imageOffload from "../src/index.ts";

const attachment = { attachmentId: `sha256:${"0".repeat(64)}`, mediaType: "image/png", bytes: 9, width: 9, height: 9 };
const image: ContentBlock = { type: "image", attachment };
const text: ContentBlock = { type: "text", text: "Look." };

async function sessionOf(t: TestContext, ...contents: ContentBlock[][]) {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(SessionStore);
  await root.plugin(imageOffload);
  const session = root.sessions.prepare(SessionId("s"));
  await root.sessions.publish(session);
  // Each message is one event and numbers start at 0, so a content's position in the arguments is
  // also its seq.
  for (const content of contents) {
    session.append("user/message", createUserMessage({ content, source: { kind: "user" } }), { surfaceOp: "append" });
  }
  return { root, session };
}

test("the oldest images that are still sent go first, as many as there are", async (t) => {
  const { session } = await sessionOf(t, [text], [image, text, image, image], [image]);
  // `session.seq` is the next free number, so the event just appended is one below it. If nothing
  // was offloaded, the answer is false and the log isn't read.
  const offload = (count: number): unknown =>
    imageOffload.offloadOldestImages(session, session.surface.nodes, count) && session.eventAt(session.seq - 1)?.data;
  assert.deepEqual(offload(1), { targets: [{ seq: 1, imageIndexes: [0] }] });
  assert.deepEqual(offload(1), { targets: [{ seq: 1, imageIndexes: [1] }] });
  // Three are asked for and two are left: index 2 in message 1, where the text block isn't
  // counted, and index 0 in message 2. Both go into a single event.
  assert.deepEqual(offload(3), {
    targets: [
      { seq: 1, imageIndexes: [2] },
      { seq: 2, imageIndexes: [0] },
    ],
  });
  assert.equal(offload(1), false);
});

test("a failure that asks for no offload, or that nobody waits for, offloads nothing", async (t) => {
  const { root, session } = await sessionOf(t, [image]);
  const demand = new LlmError("too many images", IMAGE_OFFLOAD_REQUIRED_CODE, { offloadImages: 1 });
  const live = new AbortController().signal;
  const aborted = AbortSignal.abort(new Error("stop"));
  const askSummary = (error: LlmError, signal: AbortSignal) => {
    const event = { session, sourceEventSeqs: session.surface.nodes, error, signal };
    return root.waterfall("compaction/summary-error", event, async () => false);
  };
  const askRequest = async ({ failure }: LlmError, signal: AbortSignal) => {
    // The handler reads only the session from the agent, so a bare object will do.
    const event = { agent: { session } as Agent, failure, signal };
    return (await root.waterfall("agent/request-error", event, async () => ({ kind: "fail" }) as const)).kind;
  };

  // The first has the right code but no count, the second a count under another code. Either alone
  // is no demand.
  const others = [new LlmError("no count", demand.code), new LlmError("other", "SERVER", { offloadImages: 1 })];
  for (const error of others)
    assert.deepEqual([await askRequest(error, live), await askSummary(error, live)], ["fail", false]);
  // An aborted request falls through to the fallback, while an aborted summary throws the signal's
  // reason.
  assert.equal(await askRequest(demand, aborted), "fail");
  await assert.rejects(askSummary(demand, aborted), /stop/);
  // Still only the one message: no offload was recorded by any attempt so far.
  assert.equal(session.seq, 1);
  // The first retry uses up the only image. The same demand then finds none and fails, so a
  // request can't be retried forever.
  assert.deepEqual([await askRequest(demand, live), await askRequest(demand, live)], ["retry", "fail"]);
});
