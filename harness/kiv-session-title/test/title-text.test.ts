/*
 * Checks that titles come out as one line of visible text, and that cutting them to a byte limit
 * never splits a character.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { normalizeSessionTitle, truncateTitleUtf8 } from "../src/index.ts";

test("a title is one line of visible text within its bytes", () => {
  // "一二三" takes three bytes a character: two make 6, and a third would make 9, over the limit of
  // 7.
  for (const [text, maxBytes, title] of [
    ["  Fix\tthe\r\n build\u2028now ", 99, "Fix the build now"],
    ["\u001b[31mred\u001b[0m \u0007be\u0000ll \u202Eexe.txt", 99, "red bell exe.txt"],
    [`\u001b]0;window\u0007ok ${"\u001b]".repeat(500_000)}`, 5, "ok ]]"],
    ["\u200B \u200D\u0001", 99, ""],
    ["👩‍💻 half \ud83d", 99, "👩‍💻 half \uFFFD"],
    ["一二三", 7, "一二"],
    ["a😀", 4, "a"],
    ["one two", 4, "one"],
  ] as const) {
    assert.equal(normalizeSessionTitle(text, maxBytes), title);
  }
  assert.throws(() => truncateTitleUtf8("a", 0), /positive integer/);
});
