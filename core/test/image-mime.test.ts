/*
 * Checks how an image's type is told from its head, unknown and cut-off heads included.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { imageMimeOf } from "../src/index.ts";

test("an image's type is told from its first bytes, and is JPEG in doubt", () => {
  const cases = [
    ["\x89PNG\r\n\x1a\n", "image/png"],
    ["RIFF\0\0\0\0WEBP", "image/webp"],
    ["GIF89a\0\0\0\0\0\0", "image/jpeg"],
    ["\x89P", "image/jpeg"],
  ] as const;
  // Latin-1 makes one byte of each character, where UTF-8 would make two of \x89.
  for (const [head, type] of cases) assert.equal(imageMimeOf(Buffer.from(head, "latin1")), type);
});
