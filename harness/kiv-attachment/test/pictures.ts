import sharp, { type Sharp } from "sharp";

/** A picture of many colours, so that no encoder can make it tiny. */
export function picture(width: number, height: number, alpha?: number): Sharp {
  const channels = alpha === undefined ? 3 : 4;
  const pixels = Buffer.alloc(width * height * channels, alpha);
  for (let pixel = 0; pixel < width * height; pixel += 1) {
    const x = pixel % width;
    const y = Math.floor(pixel / width);
    pixels.set([(x * 7) ^ y, x + y, (x * y) >> 3], pixel * channels);
  }
  return sharp(pixels, { raw: { width, height, channels } });
}
