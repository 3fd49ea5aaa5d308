/*
 * Checks the functions that turn skill markdown into data and back, with literal texts in and
 * literal results out. Front matter is read and written again, bodies are cut into sections, and
 * likeness of headings and bodies is used to follow a section that changed. The last test covers
 * version order, evals, scope paths and canonical text. The tests share no state.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseEvals } from "../src/documents/evals.ts";
import { detectSplits } from "../src/documents/section-likeness.ts";
import {
  canonical,
  compareSkillVersions,
  demoteHeadings,
  headingSimilarity,
  renderFrontmatter,
  skillScopeDir,
  splitFrontmatter,
  splitSections,
} from "../src/index.ts";

test("front matter is read as top-level texts, whatever else it holds", () => {
  const lines = ["\uFEFF", "---", "name: ' care '", "# note", "when: now: or never", "metadata:", "  deep: 1"];
  // The indented `---` belongs to the `kept` block, so it must not end the front matter; only the
  // one at the margin does.
  lines.push(
    "kept: |",
    "  one",
    "  ---",
    "",
    "folded: >-",
    "  a",
    "",
    "  b",
    "odd: |+",
    "when: later",
    "__proto__: x",
    "---",
    "",
    "Body",
  );
  const { frontmatter, body } = splitFrontmatter(lines.join("\r\n"));
  assert.deepEqual([frontmatter.name, "description" in frontmatter, body], ["care", false, "\nBody"]);
  // Pairs also show the order: `when` stays in its first place with its last value, and
  // `__proto__` arrives as an ordinary key. `|+` is kept as text.
  assert.deepEqual(Object.entries(frontmatter.extra), [
    ["when", "later"],
    ["metadata", ""],
    ["kept", "one\n---"],
    ["folded", "a b"],
    ["odd", "|+"],
    ["__proto__", "x"],
  ]);
  for (const [markdown, message] of [
    ["name: a", /缺少 YAML frontmatter/],
    ["---\nname: a", /没有闭合/],
    ["---\nname:  \n---", /缺少 name/],
  ] as const) {
    assert.throws(() => splitFrontmatter(markdown), { code: "invalid_input", message });
  }
});

test("any value that is written reads back the same, and adds no key", () => {
  // Texts that a plain `key: value` line would spoil: the third, written raw, would add a second
  // `name` and then close the front matter.
  for (const value of [
    "a: b",
    "",
    "one\nname: evil\n---\n  indented",
    "ends\n",
    "|",
    '"quoted"',
    " padded ",
    "a\rb",
    "a\u2028b",
  ]) {
    const frontmatter = { name: "care", description: value, extra: { z: value }, order: ["name", "description", "z"] };
    assert.deepEqual(splitFrontmatter(renderFrontmatter(frontmatter)).frontmatter, frontmatter);
  }
  assert.throws(() => renderFrontmatter({ name: "care", extra: { "a\nname": "x" }, order: [] }), /键不合法/);
});

test("headings inside a code block neither start a section nor move", () => {
  const code = "```\n~~~\n## not one\n```";
  assert.deepEqual(splitSections(`Intro\n## One \n\n${code}\n### Deep\n## Two`), [
    { heading: "", body: "Intro" },
    { heading: "One", body: `${code}\n### Deep` },
    { heading: "Two", body: "" },
  ]);
  // Two levels are added, up to six, so `#####` becomes `######`. `#tag` and seven marks are no
  // headings and stay as they are.
  assert.equal(
    demoteHeadings(`# A\n##### B\n#\n#tag\n####### C\n${code}`),
    `### A\n###### B\n###\n#tag\n####### C\n${code}`,
  );
});

test("likeness of headings, and sections that were cut in two", () => {
  const pairs = [
    ["Pricing Rules", "pricingrules"],
    ["", " "],
    ["a", "ab"],
    ["aaa", "aab"],
  ] as const;
  assert.deepEqual(
    pairs.map(([a, b]) => headingSimilarity(a, b)),
    [1, 0, 0, 0.5],
  );
  const whole = { id: "s1", body: "First.\n\nSecond." };
  const raws = ["Second.", "First.", "Third."].map((body) => ({ heading: body, body }));
  // `[1, 0]` follows the old body, where "First." comes before "Second.", and not the new order.
  // Without a match to the old section, as below, no split is found.
  assert.deepEqual([...detectSplits(raws, [undefined, whole, undefined], [whole])], [["s1", [1, 0]]]);
  assert.equal(detectSplits(raws, [], [whole]).size, 0);
});

test("versions, evals, scope directories and canonical text", () => {
  const pairs = [
    ["1.10", "1.9"],
    ["1.0", "1"],
    ["1.0.0-beta", "1.0.0"],
    ["1", "1.0.1"],
  ] as const;
  // Parts compare as numbers, so 1.10 is above 1.9, and a lacking part counts as zero.
  assert.deepEqual(
    pairs.map(([a, b]) => compareSkillVersions(a, b)),
    [1, 0, 1, -1],
  );

  const entry = { id: "e", kind: "numbers", prompt: "p", expected: "x" };
  const evals = (...entries: object[]) => parseEvals(JSON.stringify({ evals: entries }), "care");
  assert.deepEqual(evals({ ...entry, from: 1, must_include: [7], more: 1 }), [{ ...entry, must_include: ["7"] }]);
  assert.throws(() => evals(entry), { message: "care 的 evals.json 有一条格式不对", details: entry });
  assert.throws(() => parseEvals("null", "care"), /缺少 evals 数组/);

  assert.equal(skillScopeDir("role", "dtc.support"), "skills/roles/dtc.support");
  // An owner with a slash in it must stay one path part; `../x` taken as it is would give four.
  assert.equal(skillScopeDir("personal", "../x").split("/").length, 3);
  assert.equal(canonical({ b: ["x \r\n"], a: null }), '{"a":null,"b":["x"]}');
});
