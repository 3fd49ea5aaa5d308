/*
 * Runs the pruner over tool results in a real session and compares the messages derived
 * afterwards, then checks that its limits are validated. The first test also covers what surrounds
 * a cut: images already offloaded, a second run, and the token accounting.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { type ContentBlock, createMessage, LlmRuntime } from "@quorvane-ai/kiv-llm";
import { imageOffloadProjection, SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { TokenMeter } from "@quorvane-ai/kiv-token-meter";
import { Context } from "@quorvane-ai/trellon";
import { resolvePruneConfig } from "../src/config.ts";
import { PRUNE_MARKER, ToolResultPruner } from "../src/index.ts";

const text = (text: string): ContentBlock => ({ type: "text", text });
const attachment = { attachmentId: `sha256:${"0".repeat(64)}`, mediaType: "image/png", bytes: 9, width: 9, height: 9 };

test("a long result keeps its head, its tail and its images, in whole characters", async (t) => {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  for (const service of [SessionStore, SessionProjectionRegistry, LlmRuntime, TokenMeter]) await root.plugin(service);
  // The marker has 63 code points, so a pruned result has at most 3 + 63 + 2 = 68, well within
  // 100.
  await root.plugin(ToolResultPruner, { thresholdChars: 100, headChars: 3, tailChars: 2 });
  // Without this projection the offload event below would not show in the derived messages.
  root.sessions.registerMessageProjection(imageOffloadProjection);
  const session = root.sessions.prepare(SessionId("s"));
  await root.sessions.publish(session);

  // An emoji is one code point but two code units, so 100 of them are 200 units long and still
  // within the limit. The third case has 3 + 99 + 2 + 2 + 1 = 107 code points. Its head ends
  // exactly with "abc", so the marker opens the next text block; "--" is left empty and dropped,
  // and the tail of two spans the last two blocks.
  const cases: [given: ContentBlock[], pruned: ContentBlock[]][] = [
    [[text("😀".repeat(100))], [text("😀".repeat(100))]],
    [[text("😀".repeat(101))], [text(`😀😀😀${PRUNE_MARKER}😀😀`)]],
    [
      [text("abc"), { type: "image", attachment }, text("-".repeat(99)), text("--"), text("-y"), text("z")],
      [text("abc"), { type: "image", attachment, offloaded: true }, text(PRUNE_MARKER), text("y"), text("z")],
    ],
  ];
  for (const [index, [content]] of cases.entries()) {
    const toolCallId = ToolCallId(`call-${index}`);
    const message = createMessage({ role: "tool", toolCallId, content, source: { kind: "tool", callId: toolCallId } });
    const { seq } = session.append("tool/result", { message }, { surfaceOp: "append" });
    // Only the third case has several blocks. Its image is offloaded before pruning, and the
    // shortened result must keep that mark.
    if (content.length > 1) session.append("image/offload", { targets: [{ seq, imageIndexes: [0] }] });
  }

  // The surface's own list is passed in while its nodes are being replaced, and no result may be
  // skipped for that.
  assert.equal(root.toolResultPruner.prune(session, session.surface.nodes), 2);
  assert.deepEqual(
    session.messages().map(({ content }) => content),
    cases.map(([, pruned]) => pruned),
  );
  // Both shortened results have 68 code points, so a second run finds nothing to do.
  assert.equal(root.toolResultPruner.prune(session, session.surface.nodes), 0);
  // The projected total must equal a sum over the present surface, which fails if a prune event
  // records a count other than the replaced result's.
  const pressure = root.sessionProjections.snapshot(session).values["context-pressure"];
  const usedTokens = root.tokenMeter.measure(session).nodes.reduce((sum, node) => sum + node.heuristicTokens, 0);
  assert.deepEqual(pressure, { usedTokens }, "the recorded prices are those of the replaced results");
});

test("limits that can't work are refused", () => {
  // Keys are case-sensitive. In the last case the default head and tail, 4096 + 1024, fill 5120
  // exactly and leave no room for the marker.
  const cases: [object, RegExp][] = [
    [{ headchars: 1 }, /unknown key "headchars" \(allowed: thresholdChars, headChars, tailChars\)/],
    [{ thresholdChars: 0 }, /thresholdChars must be a positive/],
    [{ tailChars: 1.5 }, /tailChars must be a non-negative/],
    [{ thresholdChars: 5120 }, /headChars \+ marker \+ tailChars \(\d+\) must be at most thresholdChars \(5120\)/],
  ];
  for (const [config, message] of cases) assert.throws(() => resolvePruneConfig(config), message);
});
