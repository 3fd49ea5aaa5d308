/*
 * Compares preparing a PNG that already conforms with one full decode of the same picture. The
 * limits and the policy are all but unbounded, so that no size rule asks for a change.
 */
import { prepareImageFile } from "@quorvane-ai/kiv-attachment";
import sharp from "sharp";
import type { Measure } from "../measure.ts";

const LIMITS = {
  mediaTypes: ["image/png"],
  maxImagesPerMessage: 1,
  maxMessageImageBytes: Infinity,
  maxImageBytes: Infinity,
  maxImagePixels: Infinity,
  maxImageDimension: Infinity,
};
const POLICY = { maxBytes: Infinity, maxPixels: Infinity, maxDimension: Infinity };

/** Soft colours with a little noise: about as hard to compress as a photo. */
async function photo(width: number, height: number): Promise<Buffer> {
  const pixels = Buffer.alloc(width * height * 3);
  let noise = 1;
  for (let index = 0; index < pixels.length; index += 1) {
    // The seed is fixed, so each run draws the same picture.
    noise = (noise * 1_103_515_245 + 12_345) & 0x7fffffff;
    // Sums can pass 255 and wrap when stored: the last corner comes near 256 + 206 + 7 = 469,
    // which is kept as about 213.
    pixels[index] = (index % (width * 3)) / 30 + index / (width * 21) + ((noise >> 8) & 7);
  }
  return sharp(pixels, { raw: { width, height, channels: 3 } })
    .png()
    .toBuffer();
}

export const measures: Measure[] = [
  {
    name: "preparing a conforming image / one full decode",
    limit: 1.3,
    async prepare() {
      const data = await photo(2560, 1440);
      return {
        floor: () => sharp(data).raw().toBuffer(),
        work: () => prepareImageFile({ data, mediaType: "image/png" }, LIMITS, POLICY),
      };
    },
  },
];
