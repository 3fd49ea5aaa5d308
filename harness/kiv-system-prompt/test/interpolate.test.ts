/*
 * Checks how `interpolate` fills `{{name}}` references in a section's text, and the message it
 * throws when one can't be filled. Both tests are tables run through `render`, which fixes the
 * section's name and the variables.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { interpolate } from "../src/index.ts";

/**
 * The value of `city` holds a reference and `$&`, so a second pass or a replacement pattern would
 * show in the output. `unset` is registered without a value, which gives another message than an
 * unregistered name.
 */
const variables = new Map([
  ["city", "{{unset}} & $&"],
  ["unset", undefined],
]);
const render = (text: string): string => interpolate({ name: "tool:x", text }, variables, "section");

test("a reference becomes its value, which isn't read again; braces that never close are text", () => {
  const cases: Record<string, string> = {
    "no braces": "no braces",
    "{{city}}, {{city}}!": "{{unset}} & $&, {{unset}} & $&!",
    "a }} b {{city}} { {{ c": "a }} b {{unset}} & $& { {{ c",
    "{{city}}}": "{{unset}} & $&}",
  };
  for (const [text, expected] of Object.entries(cases)) assert.equal(render(text), expected);
});

test("a reference that leads nowhere names itself and its section", () => {
  // The excerpt starts at the opening braces and takes at most 16 characters, as in `{{ city }}
  // and m`.
  const malformed = (excerpt: string): string =>
    `malformed prompt variable reference at "${excerpt}…" in section "tool:x" (references are complete simple {{name}} groups)`;
  const cases: Record<string, string> = {
    "Hi {{ city }} and more": malformed("{{ city }} and m"),
    "{{a {{city}}": malformed("{{a {{city}}"),
    "{{}}": malformed("{{}}"),
    "{{1st}}":
      'malformed prompt variable reference "{{1st}}" in section "tool:x" (variable names match ^[A-Za-z][\\w.-]*$)',
    "{{toString}}": 'unknown prompt variable "{{toString}}" in section "tool:x"; registered variables: city, unset',
    "{{unset}}": 'prompt variable "{{unset}}" has no value for this assembly (section "tool:x")',
  };
  for (const [text, message] of Object.entries(cases)) assert.throws(() => render(text), { message });
});
