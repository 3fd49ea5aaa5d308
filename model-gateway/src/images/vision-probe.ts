/*
 * Draws a known word as a PNG and checks whether a model's reply contains it. The picture is built
 * from small letter bitmaps on the first request and then kept for the life of the module, so all
 * callers share one buffer and mustn't write to it.
 */
import { encodePng } from "./png.ts";

/** No model guesses it, and none of its letters looks like a digit. */
export const VISION_PROBE_WORD = "MAPLE";

const SCALE = 12;
const GAP = 18;
const PAD = 36;
const GLYPH_WIDTH = 5 * SCALE;

const GLYPHS: Record<string, readonly string[]> = {
  M: ["#...#", "##.##", "#.#.#", "#.#.#", "#...#", "#...#", "#...#"],
  A: [".###.", "#...#", "#...#", "#####", "#...#", "#...#", "#...#"],
  P: ["####.", "#...#", "#...#", "####.", "#....", "#....", "#...."],
  L: ["#....", "#....", "#....", "#....", "#....", "#....", "#####"],
  E: ["#####", "#....", "#....", "####.", "#....", "#....", "#####"],
};

let probe: Buffer | undefined;

/** The word in black on white. A model that reads it back can see. */
export function visionProbePng(): Buffer {
  return (probe ??= draw(VISION_PROBE_WORD));
}

export function readsVisionProbe(reply: string): boolean {
  return reply
    .replaceAll(/[^A-Za-z]/g, "")
    .toUpperCase()
    .includes(VISION_PROBE_WORD);
}

function draw(word: string): Buffer {
  // Five letters give 72 + 300 + 72 = 444 pixels, by a height of 72 + 84 = 156.
  const width = 2 * PAD + word.length * GLYPH_WIDTH + (word.length - 1) * GAP;
  const height = 2 * PAD + 7 * SCALE;
  const rows = Array.from({ length: height }, (_, y) => {
    const row = Buffer.alloc(1 + width, 255).fill(0, 0, 1);
    for (const [position, letter] of word.split("").entries()) {
      // In the padding above and below, the row index falls outside 0 to 6, so nothing is drawn.
      const cells = GLYPHS[letter]?.[Math.floor((y - PAD) / SCALE)] ?? "";
      for (const { index } of cells.matchAll(/#/g)) {
        const start = 1 + PAD + position * (GLYPH_WIDTH + GAP) + index * SCALE;
        row.fill(0, start, start + SCALE);
      }
    }
    return row;
  });
  return encodePng(width, height, Buffer.concat(rows), "gray");
}
