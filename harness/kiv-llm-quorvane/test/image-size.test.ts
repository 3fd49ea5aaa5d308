/*
 * Pins how a picture's pixel size turns into what a request carries: the size it is scaled to, its
 * token price and the words sent along with it. The first two tests feed plain numbers through the
 * sizing functions, and the last one goes through resolved adapter options, so that the model's
 * input modalities decide the price.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createLaunchEnvironmentSnapshot } from "@quorvane-ai/kiv-launch-environment";
import type { ImageBlock } from "@quorvane-ai/kiv-llm";
import { quorvaneImageRequestPricing } from "../src/image-pricing.ts";
import { resolveRequestImageTarget } from "../src/image-target.ts";
import { quorvaneImageTokens, quorvaneRequestImageDimensions } from "../src/image-tokens.ts";
import { resolveAdapterOptions } from "../src/index.ts";

test("images are sent at the size that the model gets something out of", () => {
  // A pixel budget scales both sides alike: 4000x3000 is 12 million pixels, the square root of
  // 1/12 is about 0.2887, and 1154x866 stays just under a million. Apart from the budget no side
  // may exceed 4096, so 5000x100 becomes 4096x82 even without one.
  const cases: [budget: number | "low" | undefined, source: [number, number], target: [number, number]][] = [
    [1_000_000, [4000, 3000], [1154, 866]],
    ["low", [1000, 1000], [512, 512]],
    [undefined, [800, 600], [800, 600]],
    [undefined, [5000, 100], [4096, 82]],
    [1_000_000, [100, 8000], [51, 4096]],
  ];
  for (const [imagePixelBudget, [width, height], target] of cases) {
    // The spread leaves the key out for undefined, which is how a model without a budget looks.
    const model = { ...(imagePixelBudget !== undefined && { imagePixelBudget }), maxRequestImageBytes: 7 };
    const size = resolveRequestImageTarget(model, { width, height });
    assert.deepEqual(size, { width: target[0], height: target[1], maxBytes: 7 });
  }
});

test("every image has a price within the limit, and none grows on the way", () => {
  const sides = [1, 2, 31, 33, 64, 100, 777, 1279, 1281, 2000, 4097, 20_000, 100_000];
  for (const width of sides) {
    for (const height of sides) {
      const sent = quorvaneRequestImageDimensions(width, height);
      assert.ok(sent.width <= width && sent.height <= height);
      assert.ok(quorvaneImageTokens(sent.width, sent.height) <= 1600);
    }
  }
  assert.equal(quorvaneImageTokens(0, 0), 2);
});

test("an image costs nothing but words when the model doesn't get to see it", () => {
  const models = [{ id: "eyes", inputModalities: ["text" as const, "image" as const] }, { id: "blind" }];
  const connection = resolveAdapterOptions({ models }, createLaunchEnvironmentSnapshot([]));
  const attachmentId = `sha256:${"a".repeat(64)}`;
  const attachment = { attachmentId, mediaType: "image/png", width: 64, height: 64, bytes: 9 };
  const images: ImageBlock[] = [
    { type: "image", attachment },
    { type: "image", attachment, offloaded: true },
  ];
  // Fourteen characters are enough to tell the three wordings apart without pinning the rest of
  // the text.
  const prices = (model: string): [number, string][] =>
    quorvaneImageRequestPricing(connection, model)
      .priceImages(images)
      .map(({ visualTokens, text }) => [visualTokens, text.slice(0, 14)]);
  assert.deepEqual(prices("eyes"), [
    [8, "Image (image/p"],
    [0, "[image omitted"],
  ]);
  assert.deepEqual(prices("blind"), [
    [0, "[image (image/"],
    [0, "[image (image/"],
  ]);
});
