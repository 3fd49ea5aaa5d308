/*
 * Checks that a session learns the source directory exactly once, whatever its first prompt said.
 * Each case takes one turn without the plugin, loads it, and takes two more. The third request
 * then shows both whether the old paragraph survived and how many notices were added.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { requestTexts, say, startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import * as devContext from "../src/index.ts";
import { SOURCE_PARAGRAPH } from "../src/legacy-prompt.ts";

const source = JSON.stringify(join(import.meta.dirname, "../.."));
const paragraph = (directory: string): string => `${SOURCE_PARAGRAPH.prefix}${directory}${SOURCE_PARAGRAPH.suffix}`;

for (const [situation, earlier, isKept, notices] of [
  ["says nothing of it", "Be brief.", false, 1],
  ["names it", paragraph(source), true, 0],
  ["names another one", paragraph('"/old"'), true, 1],
  ["only looks as if it named one", paragraph("\n"), false, 1],
] as const) {
  test(`the model learns the source directory once, when the session's prompt ${situation}`, async (t) => {
    const { root, adapter, createAgent } = await startHarness(t, {
      script: [{ text: "1" }, { text: "2" }, { text: "3" }],
    });
    const agent = await createAgent();
    const turn = (): Promise<void> => {
      agent.followup(say("Go"));
      return agent.whenIdle();
    };
    root.systemPrompt.context({ name: "weather", order: 0, text: "It rains." });
    const withdraw = root.systemPrompt.section({ name: "earlier", order: 200, text: earlier });
    await turn();
    // With the section gone, the earlier text can come back only through what the plugin reads
    // from the session.
    await withdraw();
    await root.plugin(devContext);
    await turn();
    await turn();
    const texts = requestTexts(adapter, 2);
    assert.equal(texts[0]?.includes(earlier), isKept);
    // Two turns ran with the plugin, so a count of 1 also proves that the second didn't repeat the
    // notice.
    assert.equal(texts.filter((text) => text === `user: ${paragraph(source)}`).length, notices);
  });
}
