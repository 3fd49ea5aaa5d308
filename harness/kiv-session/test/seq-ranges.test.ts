/*
 * Checks the compact form of seq lists in both directions, and that decoding refuses malformed or
 * oversized input with an exact message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { decodeSeqRanges, encodeSeqRanges } from "@quorvane-ai/kiv-session";
import { seqs } from "./messages.ts";

test("lists of seqs are stored with runs as pairs, and read back", () => {
  // Three or more consecutive seqs become a pair, so 1, 2, 3, 4, 9 is stored as [1, 4], 9, while a
  // run of two stays plain. The duplicate in 4, 4, 5, 6, 7 keeps that whole list plain, since a
  // list with ranges must be strictly increasing to be read back.
  const cases: [number[], unknown[]][] = [
    [[], []],
    [
      [0, 1],
      [0, 1],
    ],
    [[0, 1, 2], [[0, 2]]],
    [
      [1, 2, 3, 4, 9],
      [[1, 4], 9],
    ],
    [
      [5, 6],
      [5, 6],
    ],
    [
      [7, 3],
      [7, 3],
    ],
    [
      [4, 4, 5, 6, 7],
      [4, 4, 5, 6, 7],
    ],
  ];
  for (const [plain, compact] of cases) {
    assert.deepEqual(encodeSeqRanges(seqs(...plain)), compact);
    assert.deepEqual(decodeSeqRanges(compact), plain);
  }
});

test("a damaged list is refused before it grows", () => {
  // The second member limits the decoded count: 0 and [1, 5] make six seqs, one more than 5. The
  // range up to 2 ** 52 has to be refused by its ends alone, because expanding it first would
  // exhaust memory.
  const cases: [unknown, number | undefined, string][] = [
    ["1", undefined, "sourceEventSeqs must be an array"],
    [[[1, 2, 3]], undefined, "sourceEventSeqs range entries must be [start, end] pairs"],
    [["1"], undefined, "sourceEventSeqs range entries must be [start, end] pairs"],
    [[[3, 1]], undefined, "sourceEventSeqs ranges require start <= end"],
    [[[0, 3], 2], undefined, "sourceEventSeqs ranges must be strictly increasing"],
    [[0, 1, 2], 2, "sourceEventSeqs exceeds its event sequence"],
    [[[0, 2 ** 52]], 5, "sourceEventSeqs range exceeds its event sequence"],
    [[0, [1, 5]], 5, "sourceEventSeqs range exceeds its event sequence"],
    [[1.5], undefined, "sourceEventSeqs must hold non-negative safe integers"],
    [[[0, -0]], undefined, "sourceEventSeqs must hold non-negative safe integers"],
  ];
  for (const [compact, maxCount, message] of cases) {
    assert.throws(() => decodeSeqRanges(compact, maxCount), new TypeError(message));
  }
});
