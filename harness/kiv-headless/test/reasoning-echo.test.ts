/*
 * Feeds stream chunks to the function that echoes reasoning and compares what it writes. Each case
 * emits its chunks as events on a fresh echo, stops it and checks the text, so headers and line
 * ends are tested without a model or a process.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Agent, AssistantStreamFrame } from "@quorvane-ai/kiv-agent";
import type { StreamChunk } from "@quorvane-ai/kiv-llm";
import { Context } from "@quorvane-ai/trellon";
import { streamReasoning } from "../src/index.ts";

const reasoning = (text: string): StreamChunk => ({ type: "reasoning-delta", index: 0, text });
const answer: StreamChunk = { type: "text-delta", index: 1, text: "Yes." };
const blockStart = (blockType: "reasoning" | "text"): StreamChunk => ({ type: "block-start", index: 0, blockType });
const blockEnd: StreamChunk = { type: "block-end", index: 0, block: { type: "reasoning", text: "…" } };
const usage: StreamChunk = { type: "usage", usage: { inputTokens: 1, outputTokens: 1 } };

test("reasoning shows under one header and ends its line before anything else comes", async () => {
  const ctx = new Context();
  const agent = {} as Agent;
  // H stands for the header. Reasoning blocks with only usage between them share one header and
  // line, an ended line gets no second newline, and empty reasoning writes nothing. In the last
  // case text calls for a new header, and since nothing follows "b", its newline must be there
  // once stop has finished.
  const cases: [string, StreamChunk[], string][] = [
    ["two blocks", [reasoning("a"), blockEnd, usage, blockStart("reasoning"), reasoning("b"), answer], "H\nab\n"],
    ["a line that has ended", [reasoning("a\n"), answer, answer], "H\na\n"],
    ["nothing to say", [reasoning(""), answer], ""],
    ["text between", [reasoning("a"), blockStart("text"), answer, reasoning("b")], "H\na\nH\nb\n"],
  ];
  for (const [name, chunks, expected] of cases) {
    let shown = "";
    const stop = streamReasoning(ctx, agent, {
      write: (text: string | Uint8Array) => Boolean((shown += String(text))),
    });
    const frames: AssistantStreamFrame[] = chunks.map((chunk) => ({ type: "chunk", chunk }));
    for (const frame of frames) {
      ctx.emit("agent/assistant-stream", { agent, frame });
      // The same frame from another agent must be ignored; otherwise the text would show up twice.
      ctx.emit("agent/assistant-stream", { agent: {} as Agent, frame });
    }
    await stop();
    assert.equal(shown.replaceAll("kiv: reasoning:", "H"), expected, name);
  }
});
