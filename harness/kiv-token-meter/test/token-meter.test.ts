/*
 * Runs the meter inside a real context with session store, projections and model runtime, and
 * checks its totals and views against sums done by hand. `meteredSession` gives each test a fresh
 * session and short helpers that append events and return their seqs. Texts of a known estimate,
 * made by `worth`, keep the expected numbers exact. Most checks read after appending, since the
 * meter folds the log when asked.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import {
  type ContentBlock,
  createMessage,
  createUserMessage,
  type ImageBlock,
  LlmRuntime,
  ScriptedAdapter,
  type TokenUsage,
} from "@quorvane-ai/kiv-llm";
import { imageOffloadProjection, SessionId, type SessionSeq, SessionStore } from "@quorvane-ai/kiv-session";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { Context } from "@quorvane-ai/trellon";
import { BLOCK_OVERHEAD, estimateContent, estimateToolsTokens, ROLE_OVERHEAD, TokenMeter } from "../src/index.ts";

const position = { turn: 1, step: 1 };
const config = { provider: "a", model: "m" };
const header = { config, tools: [{ name: "read", description: "Reads a file.", parameters: { type: "object" } }] };

/** The content of a message that is estimated at exactly so many tokens. */
const worth = (tokens: number): ContentBlock[] => [
  { type: "text", text: "four".repeat(tokens - ROLE_OVERHEAD - BLOCK_OVERHEAD) },
];
/**
 * Takes the first and last seq as the ends of the range, so the list must be in surface order and
 * not empty.
 */
const over = (seqs: readonly SessionSeq[]) => ({
  surfaceOp: { startSeq: seqs[0] as SessionSeq, endSeq: seqs.at(-1) as SessionSeq },
  sourceEventSeqs: seqs,
});

async function meteredSession(t: TestContext) {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  for (const service of [SessionStore, SessionProjectionRegistry, LlmRuntime, TokenMeter]) await root.plugin(service);
  const session = root.sessions.prepare(SessionId("s"));
  await root.sessions.publish(session);
  const placing = (replaced?: readonly SessionSeq[]) => (replaced ? over(replaced) : { surfaceOp: "append" as const });
  return {
    root,
    session,
    meter: root.tokenMeter,
    // Reads a projection through its wire view, as a client would get it.
    view: (key: string) => root.sessionProjections.snapshot(session, [key]).values[key],
    user: (content: ContentBlock[], replaced?: readonly SessionSeq[]) =>
      session.append("user/message", createUserMessage({ content, source: { kind: "user" } }), placing(replaced)).seq,
    system: (content: ContentBlock[], replaced?: readonly SessionSeq[]) => {
      const message = createMessage({ role: "system", content, source: { kind: "system-prompt" } });
      return session.append("system/message", { ...position, message }, placing(replaced)).seq;
    },
    // Leaves `usage` out altogether when none is given, which stands for an answer nobody counted.
    answer: (content: ContentBlock[], usage?: TokenUsage) => {
      const message = createMessage({ role: "assistant", content, source: { kind: "model", ...config } });
      const settlement = { ...position, stream: [], message, ...(usage && { usage }) };
      return session.append("assistant/message", settlement, placing()).seq;
    },
    // Announces the price of a span about to be replaced. The count is passed by hand and must
    // equal the estimates of the nodes named.
    claim: (shadowedSeqs: readonly SessionSeq[], shadowedTokenCount: number) => {
      const { startSeq: start, endSeq: end } = over(shadowedSeqs).surfaceOp;
      const span = { shadowedRange: { start, end }, shadowedSeqs, shadowedTokenCount };
      session.append("compaction/summary", { compactionId: "c", turn: null, ...span });
    },
  };
}

// The tool call shows it best: name and arguments take 1 token each, where their 3 characters
// joined would take 1 in all.
test("each text is rounded up by itself", () => {
  const cases: [ContentBlock, number][] = [
    [{ type: "text", text: "ten chars." }, 3],
    [{ type: "reasoning", text: "" }, 0],
    [{ type: "tool-call", id: ToolCallId("c"), name: "a", arguments: "{}" }, 2],
  ];
  for (const [block, tokens] of cases) assert.equal(estimateContent([block]), tokens + BLOCK_OVERHEAD);
});

test("the total is the provider's latest count and the estimated change since", async (t) => {
  const { session, meter, user, answer, claim, view } = await meteredSession(t);
  const question = user(worth(100));
  session.append("request/header", { header });
  session.append("request/context", { provider: "a", contextWindow: 9000 });
  // Nothing is counted yet, so the total is the bare estimate with tools.
  assert.equal(meter.measure(session).totalTokens, 100 + estimateToolsTokens(header));

  const usage = { inputTokens: 300, cacheReadTokens: 600, cacheWriteTokens: 100, outputTokens: 70 };
  const reply = answer(worth(20), usage);
  user(worth(50));
  answer(worth(10));
  // A usage of 0 must not become the new anchor, or the total would fall to about nothing.
  answer(worth(10), { inputTokens: 0, outputTokens: 0 });
  // The request took 300 + 600 + 100 and the answer 70, hence 1070. The three messages since are
  // estimated at 50 + 10 + 10.
  assert.equal(meter.totalTokens(session), 1070 + 70, "answers that nobody counted are estimated");
  // The pressure leaves out the 70 output tokens and counts the reply by its estimate of 20
  // instead.
  assert.deepEqual(view("context-pressure"), { usedTokens: 1000 + 20 + 70, contextWindow: 9000 });
  assert.deepEqual(view("token-usage"), usage);

  claim([question, reply], 120);
  user(worth(30), [question, reply]);
  // This context names no window, so the one of 9000 must vanish from the view.
  session.append("request/context", { provider: "b" });
  // A text of 30 takes the place of 100 + 20, so both figures fall by 90.
  assert.equal(meter.totalTokens(session), 1140 - 90);
  assert.deepEqual(view("context-pressure"), { usedTokens: 1090 - 90 });
});

test("the nodes follow a long surface through replacements, and a stored state gives the same", async (t) => {
  const { root, session, meter, user, answer } = await meteredSession(t);
  // Enough nodes for three pages, so that the replaced range below runs across page borders.
  const seqs = Array.from({ length: 300 }, () => user(worth(10)));
  session.append("request/header", { header: { config } });
  answer(worth(10), { inputTokens: 5000, outputTokens: 1 });
  // The trip through JSON shows that the states survive being stored. It is taken before the
  // replacement, so that the restored copy must fold that and the later appends itself.
  const stored = JSON.parse(JSON.stringify(root.sessionProjections.checkpoint(session))) as never;
  const offset = session.seq;
  user(worth(25), seqs.slice(100, 260));
  for (let count = 0; count < 130; count += 1) user(worth(10));

  const { nodes, estimatedTokens } = meter.measure(session);
  assert.deepEqual(
    nodes.map(({ seq }) => seq),
    session.surface.nodes,
  );
  // Of the 301 nodes 160 were replaced, which leaves 141 of 10 tokens beside the new one of 25;
  // 130 more follow.
  assert.equal(estimatedTokens, 25 + 10 * (141 + 130));
  const { header: origin, inheritedEventCount } = session;
  const rest = session.snapshotEvents(offset);
  const restored = root.sessionProjections.restore(stored, rest, offset, origin, inheritedEventCount);
  assert.deepEqual(restored.checkpoint, root.sessionProjections.checkpoint(session));
});

test("a replacement is priced against the claim just before it, and only that", async (t) => {
  const { session, meter, user, claim, view } = await meteredSession(t);
  const [first, second] = [user(worth(100)), user(worth(100))];
  claim([first], 100);
  // Any event between claim and replacement disarms the claim, even one that leaves the surface
  // alone.
  session.append("plan/mode", { active: true });
  const rewritten = user(worth(40), [first]);
  // Without its claim the replacement leaves the pressure at 200. The meter keeps the price of
  // every node and needs no claim, so it gets 100 + 40.
  assert.deepEqual([view("context-pressure"), meter.totalTokens(session)], [{ usedTokens: 200 }, 140]);

  claim([rewritten], 40);
  user(worth(10), [second]);
  // The claim covers the rewritten node at seq 4, but the replacement hits seq 1. Appending
  // succeeds, and the error comes when the view is folded.
  assert.throws(
    () => view("context-pressure"),
    /over range 1-1 has no adjacent shadow price \(armed claim covers 4-4\)/,
  );
});

test("the breakdown counts the latest system text that says anything", async (t) => {
  const { session, system, user, claim, view } = await meteredSession(t);
  system(worth(120));
  // The empty system message adds no tokens and must not hide the text of 120 before it.
  const span = [user(worth(50)), system([])];
  session.append("request/header", { header });
  const toolsTokens = estimateToolsTokens(header);
  assert.deepEqual(view("context-breakdown"), { systemTokens: 120, toolsTokens, messageTokens: 50 });

  span.push(system(worth(30)), user(worth(50)));
  // The surface holds 250. The newer text of 30 is now the system share, and the older 120 moves
  // to the messages.
  assert.deepEqual(view("context-breakdown"), { systemTokens: 30, toolsTokens, messageTokens: 220 });
  claim(span, 130);
  user(worth(20), span);
  // Both system nodes within the span are gone, though neither is at its end, so the text of 120
  // counts again: 250 - 130 + 20 leaves 140, of which 20 are messages.
  assert.deepEqual(view("context-breakdown"), { systemTokens: 120, toolsTokens, messageTokens: 20 });
});

test("images cost what the route says, and an offloaded one its placeholder", async (t) => {
  const { root, session, meter, user } = await meteredSession(t);
  const adapter = new ScriptedAdapter([]);
  // Each image costs 900 and a text of 2 tokens, an offloaded one the text alone.
  adapter.imageRequestPricing = () => ({
    priceImages: (images) => images.map(({ offloaded }) => ({ visualTokens: offloaded ? 0 : 900, text: "8 chars." })),
  });
  root.llm.registerAdapter(["a"], adapter);
  root.sessions.registerMessageProjection(imageOffloadProjection);
  const attachment = {
    attachmentId: `sha256:${"0".repeat(64)}`,
    mediaType: "image/png",
    bytes: 9,
    width: 9,
    height: 9,
  };
  const image: ImageBlock = { type: "image", attachment };
  const seq = user([image, image]);
  session.append("request/header", { header: { config } });

  const [before] = meter.measure(session).nodes;
  // The route's price replaces the whole structural estimate, block overhead included, so just the
  // role overhead is added to 2 * 902.
  assert.equal(before?.tokens, ROLE_OVERHEAD + 2 * 902);
  session.append("image/offload", { targets: [{ seq, imageIndexes: [1] }] });
  // `heuristicTokens` stays the same after the offload, and the price of the second image drops
  // from 902 to 2.
  assert.deepEqual(meter.measure(session).nodes, [{ ...before, tokens: ROLE_OVERHEAD + 902 + 2 }]);
  assert.equal(meter.totalTokens(session), ROLE_OVERHEAD + 904);
});
