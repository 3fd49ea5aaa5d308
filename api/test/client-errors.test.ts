/*
 * Fixes the exact output of the two functions that clean up browser error reports: one for a
 * single text, one for a whole report. The inputs sit close to the limits, so a changed pattern or
 * a changed order of steps shows up as a different string.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sanitizeClientError, scrubClientText } from "../src/client-errors.ts";

test("a browser's text loses addresses, queries, long numbers and tokens, and keeps where it happened", () => {
  // Limits shown here: six digits become `<num>` and five stay; a mixed run of 40 characters
  // becomes `<token>` and 31 letters stay.
  const cases: [text: string, scrubbed: string][] = [
    ["at f (https://shop.test/app.js?v=3&key=abc#top:10:27)", "at f (https://shop.test/app.js:10:27)"],
    ["at https://shop.test/app.js:10:27", "at https://shop.test/app.js:10:27"],
    ["wss://shop.test/ws#token=abc closed", "wss://shop.test/ws closed"],
    ["at /assets/app.js?t=17:4:9 and ? stays", "at /assets/app.js:4:9 and ? stays"],
    ["no order 123456 of kim+a@example.co.uk, but 12345", "no order <num> of <email>, but 12345"],
    [`${"a1".repeat(20)} ${"a".repeat(31)}`, `<token> ${"a".repeat(31)}`],
    [" one\r\n\u0000two\u007f", "one two"],
  ];
  for (const [text, scrubbed] of cases) assert.equal(scrubClientText(text), scrubbed);
});

test("a report becomes one line of bounded fields, with its name and message scrubbed too", () => {
  // The message is 480 + 40 = 520 characters. Scrubbed first it shrinks to 487 and fits within
  // 500; cut first, it would keep 20 characters of the token.
  const report = {
    kind: "made-up",
    name: "Error for kim@example.com",
    message: `${"word ".repeat(96)}${"a1".repeat(20)}`,
    stack: "first\r\n \nat /a.js?key=1:2:3",
    route: "/matters/7?token=abc#x",
    scope: "a\nb",
  };
  assert.deepEqual(sanitizeClientError(report, "Browser\n1"), {
    kind: "other",
    name: "Error for <email>",
    message: `${"word ".repeat(96)}<token>`,
    stack: "first | at /a.js:2:3",
    route: "/matters/7",
    scope: "a b",
    user_agent: "Browser 1",
  });
  const bare = sanitizeClientError(
    { kind: "render", name: "", message: "x ".repeat(900), stack: "\n \n", route: "/" },
    "",
  );
  // A stack of blank lines, an empty user agent and a missing scope leave no key behind.
  assert.deepEqual(Object.keys(bare), ["kind", "name", "message", "route"]);
  assert.deepEqual([bare.kind, bare.message.length], ["render", 500]);
});
