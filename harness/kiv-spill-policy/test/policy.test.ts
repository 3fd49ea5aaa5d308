/*
 * Runs the policy as a plugin, with a small store in memory, and compares the decision that comes
 * out with what was saved and what was warned about. Each call of `review` builds a fresh context,
 * so cases share nothing. The last test calls the fitting function alone, with a price of one per
 * code unit, so that its results can be worked out by hand.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import { type SaveTextRequest, SpillLocator, SpillStore } from "@quorvane-ai/kiv-spill";
import { estimateContent } from "@quorvane-ai/kiv-token-meter";
import type { PostExecuteDecision, ToolExecution } from "@quorvane-ai/kiv-tools";
import { Context } from "@quorvane-ai/trellon";
import * as policy from "../src/index.ts";

/**
 * Each emoji takes two code units, so a cut can fall inside a pair. The length is 6 + 1000 + 4 =
 * 1010 units.
 */
const LONG = `start ${"😀".repeat(500)} end`;
const text = (words: string): ContentBlock => ({ type: "text", text: words });

/** What the policy decides about a result, when a hook that was there before it decides `inner`. */
async function review(content: ContentBlock[], call: Partial<ToolExecution>, inner: PostExecuteDecision) {
  const saved: string[] = [];
  const warnings: unknown[] = [];
  const root = new Context();
  root.logger = { ...root.logger, warn: (_: unknown, warning: unknown) => void warnings.push(warning) };
  await root.plugin(
    class extends SpillStore {
      async saveText(request: SaveTextRequest) {
        if (request.suggestedName === "unlucky.txt") throw new Error("disk full");
        saved.push(request.content);
        return { locator: SpillLocator("/kept"), retrievalHint: "Read it.", bytes: 1 };
      }
    },
  );
  // Registered before the policy, which must still wrap it: the policy prepends its own hook and
  // sees this decision through `next`.
  root.on("tools/post-execute", async () => inner);
  await root.plugin(policy, { maxInlineTokens: 100 });
  const agent = { session: { id: "s" } } as Agent;
  // `call` is spread last, so a case can rename the tool, add a parent or take the agent away with
  // `undefined`.
  const execution = { name: "list", callId: ToolCallId("c"), agent, ...call } as ToolExecution;
  const result = { isError: false, value: null, content } as const;
  const decision = await root.waterfall("tools/post-execute", execution, result, async () => inner);
  return { decision, saved, warnings };
}

test("what other hooks made of a result is saved whole and shown within the budget", async () => {
  const image = { type: "image", attachment: { width: 900, height: 900 } } as ContentBlock;
  // The hook has replaced "secret", so that word may be neither saved nor shown.
  const { decision, saved } = await review(
    [text("secret")],
    {},
    { kind: "accept", content: [text(LONG), image, text("more")] },
  );
  assert.deepEqual(saved, [`${LONG}\nmore`]);
  const [shown, ...others] = (decision.kind === "accept" && decision.content) || [];
  assert.ok(shown?.type === "text" && shown.text.isWellFormed());
  assert.match(shown.text, /^start (😀)+\s+\[.*omitted.*\]\s+(😀)+ end\nmore\s+\[.*\/kept\nRead it\.\]$/u);
  assert.ok(estimateContent([shown]) <= 100);
  // The image stood between the two texts, but what isn't text follows the excerpt.
  assert.deepEqual(others, [image]);
});

test("other results stay as they are", async () => {
  const accept = { kind: "accept" } as const;
  // In order: small enough, the reading tool, a nested call, no session to own the file, a new
  // value without content, a blocked result, and a store that fails. Only the last one warns.
  for (const [words, call, inner, warned] of [
    ["short", {}, accept, 0],
    [LONG, { name: "read" }, accept, 0],
    [LONG, { parent: {} }, accept, 0],
    [LONG, { agent: undefined }, accept, 0],
    [LONG, {}, { kind: "accept", value: "redacted" }, 0],
    [LONG, {}, { kind: "block", feedback: [] }, 0],
    [LONG, { name: "unlucky" }, accept, 1],
  ] as const) {
    const { decision, saved, warnings } = await review([text(words)], call, inner);
    assert.deepEqual([decision, saved, warnings.length], [inner, [], warned]);
  }
});

test("the longest excerpt that fits is found, and no pair is split", () => {
  // The text has 2 + 1 + 1 + 2 = 6 units. For a head with budget 5, length 3 fits, then length 5
  // gives "😀ab" at price 4, and length 6 costs too much. With budget 1, length 1 would split the
  // pair, so the slice is empty and counts as fitting.
  for (const [budget, head, tail] of [
    [-1, "", ""],
    [1, "", ""],
    [3, "😀a", "b😀"],
    [5, "😀ab", "ab😀"],
    [99, "😀ab😀", "😀ab😀"],
  ] as const) {
    const fit = (isTail: boolean): string => policy.fitText("😀ab😀", budget, isTail, (block) => block.text.length);
    assert.deepEqual([fit(false), fit(true)], [head, tail]);
  }
});
