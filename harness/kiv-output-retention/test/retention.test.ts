/*
 * Checks the limits on items, text and bytes with small tables of exact results, and compares a
 * long text pushed whole with the same text in pieces.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ItemRetainer, TextRetainer, trimTrailingPartialUtf8 } from "@quorvane-ai/kiv-output-retention";

test("the first items are kept and the others counted", () => {
  const retainer = new ItemRetainer<string>({ maxItems: 2 });
  const decisions = ["a", "b", "c", "d"].map((item) => retainer.push(item).kept);
  assert.deepEqual(decisions, [true, true, false, false]);
  assert.deepEqual(retainer.finish(), {
    items: ["a", "b"],
    truncated: true,
    seen: 4,
    kept: 2,
    omitted: { kind: "exact", count: 2 },
  });
  // A limit of zero is valid, and nothing counts as omitted before a push.
  assert.deepEqual(new ItemRetainer({ maxItems: 0 }).finish().omitted, { kind: "none" });
  assert.throws(() => new ItemRetainer({ maxItems: 1.5 }), /maxItems must be a non-negative integer/);
});

test("a text keeps its head and tail, whole characters only, with an exact count of the rest", () => {
  // The limits count UTF-8 bytes. In the third case, 9 bytes with 4 at each end, both cuts fall
  // inside the middle character; its pieces are dropped, 6 bytes stay and 3 are omitted. In the
  // fourth the two parts cover everything, so they are joined before decoding and the split does
  // no harm.
  const cases: [pushes: string[], headBytes: number, tailBytes: number, text: string, omitted: number][] = [
    [["abc", "def"], 3, 3, "abcdef", 0],
    [["abcdefgh"], 2, 3, "abfgh", 3],
    [["中文字"], 4, 4, "中字", 3],
    [["中文"], 4, 2, "中文", 0],
    [["a\ud83d", "\ude00b"], 5, 1, "a😀b", 0],
    [["a\ud83d", "\ude00bcd"], 4, 1, "ad", 6],
    [["x\ud83d"], 10, 0, "x\ufffd", 0],
    [["abc"], 0, 0, "", 3],
  ];
  for (const [pushes, headBytes, tailBytes, text, omitted] of cases) {
    const retainer = new TextRetainer({ kind: "headTail", headBytes, tailBytes });
    for (const push of pushes) retainer.push(push);
    const omittedBytes = omitted === 0 ? { kind: "none" } : { kind: "exact", count: omitted };
    assert.deepEqual(retainer.finish(), { text, omittedBytes }, JSON.stringify(pushes));
  }
});

test("a long text pushed in small pieces gives the same as in one", () => {
  // Long enough to pass the retainer's threshold of 65,536 bytes plus twice the tail, so old tail
  // pieces are also dropped between pushes. It is plain ASCII, so characters and bytes count
  // alike.
  const text = Array.from({ length: 60_000 }, (_, line) => `line ${line}\n`).join("");
  const whole = new TextRetainer({ kind: "headTail", headBytes: 100, tailBytes: 1000 });
  const pieces = new TextRetainer({ kind: "headTail", headBytes: 100, tailBytes: 1000 });
  whole.push(text);
  for (let at = 0; at < text.length; at += 7) pieces.push(text.slice(at, at + 7));
  assert.deepEqual(pieces.finish(), whole.finish());
  assert.equal(whole.finish().text, text.slice(0, 100) + text.slice(-1000));
});

test("bytes lose only an incomplete last character", () => {
  // Bytes that can't be the start of a cut character stay: lone continuation bytes and 0xff are
  // malformed, not incomplete.
  const cases: [bytes: number[], kept: number][] = [
    [[0xe4, 0xb8], 0],
    [[0xe4, 0xb8, 0xad], 3],
    [[], 0],
    [[0x41], 1],
    [[0x41, 0xf0, 0x9f, 0x98], 1],
    [[0x41, 0xc3], 1],
    [[0x80, 0x80], 2],
    [[0x80, 0x80, 0x80, 0x80, 0x80], 5],
    [[0x41, 0xff], 2],
  ];
  for (const [bytes, kept] of cases) {
    assert.equal(trimTrailingPartialUtf8(Uint8Array.from(bytes)).length, kept, String(bytes));
  }
});
