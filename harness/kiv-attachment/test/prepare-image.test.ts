import assert from "node:assert/strict";
import { test } from "node:test";
import sharp, { type Sharp } from "sharp";
import type { AttachmentErrorCode } from "../src/index.ts";
import { type ImageLimits, prepareImageFile } from "../src/index.ts";
import { picture } from "./pictures.ts";

const limits: ImageLimits = {
  mediaTypes: ["image/png", "image/jpeg", "image/webp", "image/gif"],
  maxImagesPerMessage: 1,
  maxMessageImageBytes: 1_000_000,
  maxImageBytes: 1_000_000,
  maxImagePixels: 100_000,
  maxImageDimension: 1000,
};
const policy = { maxBytes: 500_000, maxPixels: 30_000, maxDimension: 200 };

const typeOf = async (data: Buffer): Promise<string> => String((await sharp(data).metadata()).mediaType);

test("an image in normal form is stored byte for byte", async () => {
  for (const image of [picture(40, 30).png(), picture(40, 30, 90).webp(), picture(40, 30).jpeg()]) {
    const data = await image.toBuffer();
    const prepared = await prepareImageFile({ data, mediaType: await typeOf(data), name: "a/b.png" }, limits, policy);
    assert.deepEqual(Buffer.from(prepared.data), data);
    assert.equal(prepared.ref.name, "b.png");
    assert.equal(prepared.ref.originalDimensions, undefined);
  }
});

const frames = await Promise.all([picture(40, 30), picture(40, 30).negate()].map((frame) => frame.png().toBuffer()));

const reencoded: Record<string, [upload: Sharp, mediaType: string, width: number, height: number, was?: number[]]> = {
  "16 bits a channel": [picture(40, 30).toColourspace("rgb16").png(), "image/jpeg", 40, 30],
  grey: [picture(40, 30).toColourspace("b-w").png(), "image/jpeg", 40, 30],
  "printing colours": [picture(40, 30).toColourspace("cmyk").jpeg(), "image/jpeg", 40, 30],
  "a GIF": [picture(40, 30).gif(), "image/jpeg", 40, 30],
  "two frames": [sharp(frames, { join: { animated: true } }).webp(), "image/jpeg", 40, 30],
  "a turned photo": [picture(40, 30).withMetadata({ orientation: 6 }).jpeg(), "image/jpeg", 30, 40],
  "a place in the metadata": [
    picture(40, 30)
      .withExif({ IFD3: { GPSLatitude: "1/1" } })
      .png(),
    "image/jpeg",
    40,
    30,
  ],
  "too many pixels": [picture(200, 300).png(), "image/jpeg", 133, 200, [200, 300]],
  "too many pixels, opaque alpha": [picture(200, 200, 255).png(), "image/webp", 173, 173, [200, 200]],
  "too many pixels, clear": [picture(200, 200, 90).png(), "image/webp", 173, 173, [200, 200]],
};

test("every other image is brought to normal form", async () => {
  for (const [what, [upload, mediaType, width, height, was]] of Object.entries(reencoded)) {
    const data = await upload.toBuffer();
    const { ref, data: stored } = await prepareImageFile({ data, mediaType: await typeOf(data) }, limits, policy);
    const header = await sharp(stored).metadata();
    assert.deepEqual(
      [ref.mediaType, ref.width, ref.height, ref.originalDimensions && Object.values(ref.originalDimensions)],
      [mediaType, width, height, was],
      what,
    );
    assert.deepEqual(
      [header.mediaType, header.width, header.height, header.space, header.depth, header.exif, header.icc],
      [mediaType, width, height, "srgb", "uchar", undefined, undefined],
      what,
    );
  }
});

test("a turned photo keeps its colours where a person saw them", async () => {
  const halves = sharp({ create: { width: 40, height: 20, channels: 3, background: "red" } }).composite([
    { input: { create: { width: 20, height: 20, channels: 3, background: "blue" } }, left: 0, top: 0 },
  ]);
  const data = await halves.withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const prepared = await prepareImageFile({ data, mediaType: "image/jpeg" }, limits, policy);
  const top = await sharp(prepared.data).extract({ left: 5, top: 5, width: 1, height: 1 }).raw().toBuffer();
  assert.ok((top[2] ?? 0) > 200 && (top[0] ?? 255) < 50, `blue on top, not ${top.join()}`);
});

test("the byte limit of stored images is a target: the smallest encoding is taken when none meets it", async () => {
  const data = await picture(150, 150).png().toBuffer();
  const roomy = await prepareImageFile({ data, mediaType: "image/png" }, limits, { ...policy, maxBytes: 20_000 });
  const tight = await prepareImageFile({ data, mediaType: "image/png" }, limits, { ...policy, maxBytes: 10 });
  assert.ok(tight.ref.bytes > 10 && tight.ref.bytes < roomy.ref.bytes);
});

test("an upload that isn't an acceptable image is refused", async () => {
  const png = await picture(40, 30).png().toBuffer();
  const jpeg = await picture(300, 300).jpeg().toBuffer();
  const refused: [upload: Buffer, code: AttachmentErrorCode, limits?: Partial<ImageLimits>][] = [
    [Buffer.alloc(0), "INVALID_IMAGE"],
    [Buffer.from("no image"), "INVALID_IMAGE"],
    [Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'), "INVALID_IMAGE"],
    [png.subarray(0, png.length - 200), "INVALID_IMAGE"],
    [jpeg, "IMAGE_TYPE_MISMATCH"],
    [png, "IMAGE_TOO_LARGE", { maxImageBytes: png.length - 1 }],
    [png, "IMAGE_TOO_MANY_PIXELS", { maxImagePixels: 1199 }],
    [png, "IMAGE_DIMENSION_TOO_LARGE", { maxImageDimension: 39 }],
    // The size is judged by the header alone: nothing of the picture has been decoded.
    [png.subarray(0, png.length - 200), "IMAGE_TOO_MANY_PIXELS", { maxImagePixels: 1199 }],
  ];
  for (const [data, code, tighter] of refused) {
    await assert.rejects(prepareImageFile({ data, mediaType: "image/png" }, { ...limits, ...tighter }, policy), {
      code,
    });
  }
});
