import assert from "node:assert/strict";
import { test } from "node:test";
import { longEdgeDimensions, requestImageDimensions } from "../src/index.ts";

type Size = [width: number, height: number];

const withinPixels: [source: Size, maxPixels: number, fitted: Size][] = [
  [[4000, 3000], 1_000_000, [1154, 866]],
  [[3000, 4000], 1_000_000, [866, 1154]],
  [[1920, 1080], 1_000_000, [1333, 750]],
  [[1001, 1000], 1_000_000, [1000, 999]],
  [[1000, 1000], 1_000_000, [1000, 1000]],
  [[10_000, 1], 100, [100, 1]],
  [[1, 10_000], 100, [1, 100]],
  [[5000, 5000], 1_048_576, [1024, 1024]],
];

const withinLongEdge: [source: Size, longEdge: number, fitted: Size][] = [
  [[8000, 6000], 4096, [4096, 3072]],
  [[6000, 8000], 4096, [3072, 4096]],
  [[100, 50], 4096, [100, 50]],
  [[10_000, 1], 4096, [4096, 1]],
];

test("an image is fitted into a number of pixels", () => {
  for (const [[width, height], maxPixels, fitted] of withinPixels) {
    assert.deepEqual(Object.values(requestImageDimensions(width, height, maxPixels)), fitted);
  }
});

test("an image is fitted below a long edge", () => {
  for (const [[width, height], longEdge, fitted] of withinLongEdge) {
    assert.deepEqual(Object.values(longEdgeDimensions(width, height, longEdge)), fitted);
  }
});
