/*
 * Checks how pictures are made, priced and limited, from the gateway down to the size tables and
 * the PNG writer. Tests with a server script its answers, call through a provider or a gateway,
 * and then compare the request that arrived with the result. The others call the helpers directly
 * on fixed values. Answers are used up in order, so the order of calls within a test matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ONE_PIXEL_PNG } from "@quorvane-ai/kiv-llm-client/testing";
import sharp from "sharp";
import { imagesToOffload } from "../src/images/request-limit.ts";
import {
  type ChatMessage,
  estimateImageUsd,
  geminiImageProvider,
  imageSizeFor,
  openaiImageProvider,
  placeholderPng,
  splitImageProvider,
  visionProbePng,
} from "../src/index.ts";
import { mediaOf } from "../src/wire/gemini.ts";
import { endpointOf, meta, modelServer, source, world } from "./fixture.ts";

const pixel = { mime: "image/png", bytes: Buffer.from(ONE_PIXEL_PNG, "base64") };

test("one model draws and another edits, both within the budget", async (t) => {
  const server = await modelServer(t);
  const provider = (model: string) => openaiImageProvider({ ref: { provider: "a", model }, ...endpointOf(server) });
  const { gateway } = world([], { budget: { per_day: 0.05 } });
  gateway.reconfigure({ images: splitImageProvider(provider("dall-e-3"), provider("gpt-image-2")) });

  assert.deepEqual((await gateway.images.generate({ prompt: "a mug", aspect_ratio: "16:9", meta })).images, [pixel]);
  assert.partialDeepStrictEqual(server.requests[0]?.body, {
    model: "dall-e-3",
    size: "1536x1024",
    response_format: "b64_json",
  });
  // The edit asks for model "x", but the split provider's own edit model, gpt-image-2, is the one
  // that answers.
  const edit = {
    prompt: "in red",
    size: "1024x1024",
    references: [pixel, pixel],
    mask: pixel,
    model: { provider: "a", model: "x" },
    meta,
  };
  assert.partialDeepStrictEqual(await gateway.images.edit?.(edit), {
    model: { model: "gpt-image-2" },
    usage: { cost_base: 0.033 },
  });
  // The two references come first, under one repeated field name, and the mask follows them.
  assert.deepEqual([...(server.requests[1]?.form.keys() ?? [])].slice(-3), ["image[]", "image[]", "mask"]);
  // One edit costs 0.033, so a second doesn't fit into a day's 0.05. `edit` is optional on a
  // provider; the async wrapper gives `assert.rejects` a promise in either case.
  await assert.rejects(async () => gateway.images.edit?.(edit), { code: "budget_exhausted" });

  gateway.reconfigure({ images: null });
  assert.equal(gateway.images.available, false);
  await assert.rejects(gateway.images.generate({ prompt: "a mug", meta }), { code: "not_implemented" });
});

test("a picture costs its estimate where the model's price is 0, and also when nobody waited for it", async (t) => {
  const stop = new AbortController();
  // A script entry that is a function runs when its request arrives. The abort therefore hits the
  // third drawing while the server is answering it, not before it is sent.
  const stopping = () => {
    stop.abort();
    return {};
  };
  const server = await modelServer(t, {}, { status: 500, message: "down" }, stopping);
  const images = openaiImageProvider({ ref: { provider: "a", model: "gpt-image-2" }, ...endpointOf(server) });
  const { gateway } = world([], { prices: { "a/gpt-image-2": { in: 0, out: 0, cached: 0 } } }, { images });
  const draw = () => gateway.images.generate({ prompt: "a mug", size: "1024x1024", meta, signal: stop.signal });
  await draw();
  await assert.rejects(draw(), { code: "provider_unavailable" });
  await assert.rejects(draw(), { name: "AbortError" });
  await assert.rejects(draw(), { name: "AbortError" });
  // Two pictures at 0.013 each: the one that came, and the one whose caller left in the middle.
  // The 500 costs nothing, and neither does the fourth call, which starts with a signal that is
  // already aborted.
  assert.equal(gateway.spent("w1").day_base, 0.026);
});

test("Gemini gets a ratio and a class; a mask it can't follow and an answer without a picture fail", async (t) => {
  const server = await modelServer(t, { text: "here", images: [ONE_PIXEL_PNG] }, { text: "I can't" });
  const ref = { provider: "g", model: "gemini-nano-banana-2.1" };
  const provider = geminiImageProvider({ ref, baseUrl: server.origin, apiKey: () => server.apiKey });
  // Divided by 256, 4096x2304 is 16:9, and its long side puts it in the 4K class.
  const edit = { prompt: "wider", size: "4096x2304", references: [pixel], meta };
  assert.partialDeepStrictEqual(await provider.edit?.(edit), { images: [pixel], text: "here" });
  assert.partialDeepStrictEqual(server.requests[0]?.body.generationConfig, {
    imageConfig: { aspectRatio: "16:9", imageSize: "4K" },
  });
  // Refused before anything is sent: the second scripted answer is still there for the next call,
  // which fails with its text.
  await assert.rejects(async () => provider.edit?.({ ...edit, mask: pixel }), { code: "invalid_input" });
  await assert.rejects(provider.generate({ prompt: "x", meta }), { code: "provider_error", message: /I can't/ });

  const steps = [
    { type: "thought", content: [{ data: "no" }] },
    { content: [{ data: "1" }, { type: "text", text: "a" }] },
  ];
  // The picture inside the thought step is left out. Those of the other steps, `outputs` and
  // `output_image` are gathered in that order, and the texts are joined with a space.
  const media = mediaOf({ steps, outputs: [{ type: "text", text: "b" }], output_image: { data: "2" } });
  assert.deepEqual([media.images.map(({ data }) => data), media.text], [["1", "2"], "a b"]);
});

test("sizes and estimates by model family", () => {
  // Gives one size per family in a single string. The capitals in the first name show that case
  // doesn't matter.
  const sizes = (aspect?: string) =>
    ["GPT-image-1.5", "gpt-image-2", "other"].map((model) => imageSizeFor(aspect, model)).join(" ");
  assert.equal(sizes(), "1024x1024 1248x1248 1024x1024");
  assert.equal(sizes("16:9"), "1536x1024 1680x944 1344x768");
  // Only the last family gets a true 1:4. The first falls back to its portrait size, and
  // gpt-image-2 stops at 1:3, as 720x2160.
  assert.equal(sizes("1:4"), "1024x1536 720x2160 512x2048");
  assert.throws(() => sizes("1:0"), { code: "invalid_input" });
  // The numbers here fit 0.013 for 1024x1024, scaled by area, plus 0.01 per reference, with one
  // assumed when none is given: 0.013 × 1.5 + 0.01 = 0.0295. The edit with two references above
  // gives 0.013 + 0.02 = 0.033.
  assert.equal(estimateImageUsd({ model: "gpt-image-2", operation: "edit", size: "1536x1024" }), 0.0295);
  assert.equal(
    estimateImageUsd({ model: "gemini-nano-banana-2.1", operation: "edit", references: 3, size: "2048x2048" }),
    0.0534,
  );
  // An unknown family gives undefined and not 0, so it can't be taken for a free picture.
  assert.equal(estimateImageUsd({ model: "other", operation: "generate", size: "1x1" }), undefined);
});

test("the made pictures are PNGs that a decoder reads", async () => {
  const placeholder = await sharp(placeholderPng(100, 50, "ff8000aa"))
    .raw()
    .toBuffer();
  // Three bytes a pixel, because the picture has no alpha channel; the "aa" of the given colour is
  // dropped. The frame is 4 pixels wide at the sides and 2 high at top and bottom, in a quarter of
  // the colour: ff becomes 3f and 80 becomes 20.
  const colourAt = ([x = 0, y = 0]: number[]) => placeholder.subarray((y * 100 + x) * 3).toString("hex", 0, 3);
  assert.deepEqual(
    [
      [4, 2],
      [95, 47],
      [3, 2],
      [4, 1],
      [96, 47],
      [95, 48],
    ].map(colourAt),
    ["ff8000", "ff8000", "3f2000", "3f2000", "3f2000", "3f2000"],
  );
  const { data, info } = await sharp(visionProbePng()).extractChannel(0).raw().toBuffer({ resolveWithObject: true });
  // One channel means one byte a pixel, so a row is `info.width` bytes long. Steps of 12 hit the
  // same spot in each cell of the letter: dark strokes at both ends, white between them.
  const topOfM = [0, 1, 2, 3, 4].map((cell) => data[40 * info.width + 40 + cell * 12]);
  assert.deepEqual([info.width, info.height, topOfM], [444, 156, [0, 255, 255, 255, 0]]);
});

test("a request loses its oldest images, in batches, and the caller's messages stay whole", async (t) => {
  const server = await modelServer(t, { text: "ok" });
  const image = { type: "image", mime: "image/png", data: ONE_PIXEL_PNG } as const;
  const messages = [30, 21].map((length): ChatMessage => ({
    role: "user",
    content: Array.from({ length }, () => image),
  }));
  await world([source(server)]).gateway.complete({ messages, meta });
  const sent = server.requests[0]?.body.messages as { content: { type: string }[] }[];
  // 51 images are one too many, and a whole batch of 10 goes. The dropped ones leave other parts
  // in their places, which is why the first image left stands at index 10.
  assert.deepEqual(
    sent.map(({ content }) => content.findIndex(({ type }) => type === "image_url")),
    [10, 0],
  );
  assert.equal(messages[0]?.content[0], image);
  // 50 images still fit. 60 are 10 over, rounded up to two batches of 8. With a maximum of 0, one
  // of two images goes and the other stays.
  assert.deepEqual(
    [imagesToOffload(50), imagesToOffload(60, { quantum: 8 }), imagesToOffload(2, { maxImages: 0 })],
    [0, 16, 1],
  );
});
