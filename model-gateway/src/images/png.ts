import { crc32, deflateSync } from "node:zlib";

const SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
const COLOUR_TYPES = { rgb: 2, gray: 0 };

/** Each row of `scanlines` is a zero, for no filter, and then its pixels at 8 bits a channel. */
export function encodePng(
  width: number,
  height: number,
  scanlines: Uint8Array,
  mode: keyof typeof COLOUR_TYPES,
): Buffer {
  const header = Buffer.concat([uint32(width), uint32(height), Buffer.from([8, COLOUR_TYPES[mode], 0, 0, 0])]);
  const pixels = deflateSync(scanlines);
  return Buffer.concat([SIGNATURE, chunk("IHDR", header), chunk("IDAT", pixels), chunk("IEND", Buffer.alloc(0))]);
}

/** A field in the colour of the hash's first six digits, inside a darker border. */
export function placeholderPng(width: number, height: number, hash: string): Buffer {
  const colour = Buffer.alloc(3);
  colour.write(hash, "hex");
  const border = colour.map((channel) => channel >> 2);
  const side = Math.max(1, Math.round(width * 0.04));
  const top = Math.max(1, Math.round(height * 0.04));

  const stride = 1 + width * 3;
  const scanlines = Buffer.alloc(stride * height);
  for (let y = 0; y < height; y += 1) {
    const row = scanlines.subarray(y * stride + 1, (y + 1) * stride).fill(border);
    if (y >= top && y < height - top) row.fill(colour, side * 3, (width - side) * 3);
  }
  return encodePng(width, height, scanlines, "rgb");
}

function chunk(type: string, content: Buffer): Buffer {
  const checked = Buffer.concat([Buffer.from(type, "ascii"), content]);
  return Buffer.concat([uint32(content.length), checked, uint32(crc32(checked))]);
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
