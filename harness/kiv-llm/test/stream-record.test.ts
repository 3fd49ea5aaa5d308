/*
 * Follows a model's answer through its whole life: timed chunks are written as compact records,
 * stored as JSON, expanded again, and assembled into content blocks. The live assembler and the
 * one fed from storage must agree, since a stored answer has to read like the one that was
 * streamed. Other tests cover answers that were cut off, chunks and records that don't fit, and
 * which chunks a reader gets to see.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import {
  assembleAssistantStream,
  BlockAssembler,
  expandAssistantStream,
  firstRunMemberTime,
  isVisibleChunk,
  type StreamChunk,
  type StreamRecord,
  StreamWriter,
  type TextRun,
  type TimedChunk,
} from "../src/index.ts";

const id = ToolCallId("call-1");
const call = { type: "tool-call", id, name: "read", arguments: '{"path":"a"}' } as const;
/**
 * Eleven chunks that touch the hard spots: equal times, a block closed by block-end and others
 * that never are, a blank text delta, a clock that goes back from 106 to 90, and tool arguments
 * that come in pieces.
 */
const answer: TimedChunk[] = [
  { time: 100, chunk: { type: "block-start", index: 0, blockType: "reasoning" } },
  { time: 100, chunk: { type: "reasoning-delta", index: 0, text: "Let me " } },
  { time: 105, chunk: { type: "reasoning-delta", index: 0, text: "see." } },
  { time: 105, chunk: { type: "block-end", index: 0, block: { type: "reasoning", text: "Let me see." } } },
  { time: 106, chunk: { type: "text-delta", index: 1, text: " " } },
  // The clock was set back.
  { time: 90, chunk: { type: "text-delta", index: 1, text: "Reading" } },
  { time: 91, chunk: { type: "tool-call-delta", index: 2, id, name: "read", argumentsDelta: "" } },
  { time: 92, chunk: { type: "tool-call-delta", index: 2, id, argumentsDelta: '{"path"' } },
  { time: 93, chunk: { type: "tool-call-delta", index: 2, id, argumentsDelta: ':"a"}' } },
  { time: 94, chunk: { type: "usage", usage: { inputTokens: 7, outputTokens: 3 } } },
  { time: 95, chunk: { type: "finish", reason: { kind: "tool-calls" }, replayState: { signed: "s" } } },
];

test("a written stream is compact, expands to what was written and assembles to the same answer", () => {
  const writer = new StreamWriter();
  const live = new BlockAssembler();
  // Both get the same chunks in the same order, but only the writer needs the times.
  for (const { time, chunk } of answer) {
    writer.push(time, chunk);
    live.push(chunk);
  }
  // The round trip through JSON proves that the records hold nothing that storage would lose.
  const stored = JSON.parse(JSON.stringify(writer.records)) as StreamRecord[];
  // Neighbouring deltas of one kind and block share a record, so eleven chunks become eight. The
  // first tool delta, the only one with a name, stands in a run of its own, and the two after it
  // share the next.
  assert.deepEqual(
    stored.map((record) => record.type),
    ["chunk", "reasoning-chunks", "chunk", "text-chunks", "tool-call-chunks", "tool-call-chunks", "chunk", "chunk"],
  );
  // Expanding must give back each delta with its own time and borders, not merely the joined text.
  assert.deepEqual(expandAssistantStream(stored), answer);

  const assembled = assembleAssistantStream(stored);
  for (const assembler of [live, assembled]) {
    // The text and the tool call have no block-end, so their blocks come from the deltas alone.
    // The two argument pieces join to the exact text of the call.
    assert.deepEqual(assembler.blocks(), [
      { type: "reasoning", text: "Let me see." },
      { type: "text", text: " Reading" },
      call,
    ]);
    assert.deepEqual(assembler.usage, { inputTokens: 7, outputTokens: 3 });
    assert.deepEqual(assembler.replayState, { signed: "s" });
  }
  // This is the text run: a blank at 106, then "Reading" at 90. The first member with visible
  // words is the second one, so its own time is expected, not the start of the run nor the
  // earliest position. When no member matches, the answer is undefined.
  const words = stored[3] as TextRun;
  assert.equal(
    firstRunMemberTime(words, (text) => text.trim() !== ""),
    90,
  );
  assert.equal(
    firstRunMemberTime(words, (text) => text === "none"),
    undefined,
  );
});

test("an interrupted answer keeps finished blocks and words, but no half-written tool call", () => {
  const assembler = new BlockAssembler();
  const chunks: StreamChunk[] = [
    { type: "block-end", index: 0, block: call },
    { type: "text-delta", index: 1, text: "Then I" },
    { type: "text-delta", index: 2, text: "\n" },
    { type: "tool-call-delta", index: 3, id: ToolCallId("call-2"), name: "edit", argumentsDelta: '{"pa' },
  ];
  for (const chunk of chunks) assembler.push(chunk);
  // The finished call and the begun sentence stay. The text of just a line break is dropped, and
  // so is the call whose JSON stops at {"pa, since it could not be run. The plain blocks() still
  // shows all four.
  assert.deepEqual(assembler.interruptedBlocks(), [call, { type: "text", text: "Then I" }]);
  assert.equal(assembler.blocks().length, 4);
});

test("a chunk that doesn't fit its block is a malformed response", () => {
  const assembler = new BlockAssembler();
  assembler.push({ type: "text-delta", index: 0, text: "a" });
  // The first delta fixes what block 0 is, so a delta of another kind at that index is refused.
  assert.throws(() => assembler.push({ type: "reasoning-delta", index: 0, text: "b" }), { code: "MALFORMED_RESPONSE" });
  assembler.push({ type: "block-end", index: 0, block: { type: "text", text: "a" } });
  // After its block-end a block takes no more text, even of the right kind.
  assert.throws(() => assembler.push({ type: "text-delta", index: 0, text: "b" }), { code: "MALFORMED_RESPONSE" });
});

test("a damaged record is refused with what is wrong", () => {
  // A sound run, which the cases below damage in one way or another. Each entry of dt is the step
  // from one member to the next, so three texts need two steps: 100, 105 and 105.
  const run = { type: "text-chunks", index: 0, time0: 100, dt: [5, 0], texts: ["a", "b", "c"] };
  // As a start time this is still valid by itself, but adding the first step of 5 goes past the
  // safe integers, so the sums have to be checked as well.
  const late = Number.MAX_SAFE_INTEGER;
  const cases: [record: object, message: RegExp][] = [
    [{ ...run, dt: [5] }, /^assistant stream record 0 dt length must be one less than its members$/],
    [{ ...run, dt: [5, 1.5] }, /dt must contain safe integers$/],
    [{ ...run, time0: late }, /member times must stay safe integers$/],
    [{ ...run, time0: "100" }, /time0 must be a safe integer$/],
    [{ ...run, index: -1 }, /index must be/],
    [{ ...run, texts: [], dt: [] }, /must have texts$/],
    [{ ...run, texts: ["a", 1, "c"] }, /must have texts$/],
    [{ ...run, type: "tool-call-chunks", args: ["a", "b", "c"] }, /must name its tool call$/],
    [{ ...run, type: "other" }, /unexpected StreamRecord/],
    [{ type: "chunk", time: 1, chunk: { type: "text-delta", index: 0 } }, /holds no valid chunk$/],
    [{ type: "chunk", time: 1, chunk: { type: "finish", reason: { kind: "tired" } } }, /holds no valid chunk$/],
    [{ type: "chunk", time: 0.5, chunk: { type: "finish", reason: { kind: "stop" } } }, /time must be a safe integer$/],
  ];
  for (const [record, message] of cases) {
    assert.throws(() => expandAssistantStream([record as StreamRecord]), { name: "TypeError", message });
  }
});

test("a reader sees words and plugin blocks", () => {
  // Blank text doesn't count as visible, and neither does a tool call or the mere start of a text
  // block. A plugin block counts from its start on, before any content is there.
  const cases: [chunk: StreamChunk, isVisible: boolean][] = [
    [{ type: "text-delta", index: 0, text: " \n" }, false],
    [{ type: "reasoning-delta", index: 0, text: " a" }, true],
    [{ type: "block-start", index: 0, blockType: "text" }, false],
    [{ type: "block-start", index: 0, blockType: "plugin:chart" }, true],
    [{ type: "block-end", index: 0, block: { type: "text", text: " " } }, false],
    [{ type: "block-end", index: 0, block: call }, false],
    [{ type: "block-end", index: 0, block: { type: "plugin:chart" } }, true],
    [{ type: "finish", reason: { kind: "stop" } }, false],
  ];
  for (const [chunk, isVisible] of cases) assert.equal(isVisibleChunk(chunk), isVisible);
});
