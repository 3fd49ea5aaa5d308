/*
 * Tests the path of a skill document from files on disk to a merged or compared version. Skills
 * are read from in-memory maps or scratch directories and split into sections, and the results are
 * compared whole. Messages and error codes are checked too, so a change of wording in the source
 * can fail here.
 */
import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import {
  diffSkillMarkdown,
  planContentMerge,
  readBundledSkill,
  readSkillFromFiles,
  seedBundledSkills,
  splitFrontmatter,
  splitSections,
} from "../src/index.ts";
import { manual, scratch, skillsWith } from "./skills-kit.ts";

const META = {
  kind: "official",
  name: "care",
  upstream: { publisher: "Acme", repo: "acme/skills", tag: "v2" },
  frontmatter: { version: "2.0.0" },
  preamble: "ours.md",
  references: ["references/pricing.md"],
  sha256: {},
};

test("an official skill becomes one document under our preamble", () => {
  const files = new Map<string, string | Uint8Array>([
    ["SKILL.md", "---\nname: support\ndescription: |\n  Two\n  lines\nhooks: run\n---\n# Title\n## Part"],
    ["official.json", JSON.stringify(META)],
    ["ours.md", Buffer.from("先问人。\n")],
    ["references/pricing.md", "## Prices"],
  ]);
  const { frontmatter, body } = splitFrontmatter(readSkillFromFiles("care", files).markdown);
  assert.deepEqual(
    [frontmatter.description, frontmatter.extra],
    ["Two\nlines", { version: "2.0.0", upstream_name: "support" }],
  );
  // Official headings move two levels down, so "# Title" becomes "### Title" and "## Part" becomes
  // "#### Part". They thus stay inside the body of their section instead of opening sections of
  // their own.
  assert.deepEqual(splitSections(body), [
    { heading: "Plenvaro里怎么用这本（以本段为准）", body: "先问人。" },
    { heading: "Acme 官方正文（acme/skills v2，原样收录）", body: "### Title\n#### Part" },
    { heading: "官方参考：pricing（references/pricing.md，原样收录）", body: "#### Prices" },
  ]);

  // The map is shared by the checks that follow. The preamble stays deleted, yet the next check
  // expects the complaint about official.json, so the format must be checked before the files it
  // names.
  files.delete("ours.md");
  assert.throws(() => readSkillFromFiles("care", files), { code: "not_found", message: "care 缺文件：ours.md" });
  assert.throws(() => readSkillFromFiles("care", files.set("official.json", "{}")), /official.json 格式不对/);
  assert.throws(() => readSkillFromFiles("care", new Map()), /care 缺 SKILL.md/);
  assert.throws(() => readSkillFromFiles("../care", files), /非法技能名/);
});

test("seeding replaces only with a newer version, and reads nothing outside a skill's directory", (t) => {
  const dir = scratch(t);
  const { registry } = skillsWith();
  mkdirSync(join(dir, "care"));
  // The registry lives on between the rounds. Versions compare by number: 1.10.0 replaces 1.9.0
  // though it sorts lower as text, and 1.2.0 is then older and skipped.
  const outcomes = ["1.9.0", "1.9.0", "1.10.0", "1.2.0"].map((version) => {
    writeFileSync(join(dir, "care", "SKILL.md"), manual({ Tone: version }, version));
    return Object.entries(seedBundledSkills(registry, { dir })).find(([, names]) => names.length > 0)?.[0];
  });
  assert.deepEqual(outcomes, ["seeded", "skipped", "replaced", "skipped"]);

  writeFileSync(join(dir, "secret.md"), "Secret");
  // The file named here does exist one level up, and no references are asked for, so the error can
  // only come from refusing to look outside the directory.
  writeFileSync(
    join(dir, "care", "official.json"),
    JSON.stringify({ ...META, preamble: "../secret.md", references: [] }),
  );
  assert.throws(() => readBundledSkill("care", dir), /缺文件/);
});

test("which edits outlast a new base", () => {
  const base = (bodies: Record<string, string>) =>
    Object.entries(bodies).map(([id, body]) => ({ id, heading: id, body }));
  // "A \n" differs from "A" only in white space at the end, which must not count as a change of
  // the base.
  const [before, after] = [base({ same: "A", changed: "B", dropped: "C" }), base({ same: "A \n", changed: "New" })];
  // A row without a fourth member must merge cleanly. Removing a dropped section or repeating the
  // new text leaves nothing to decide, while a replacement of changed text needs the old base, the
  // new base and the edit side by side. A removal shows an empty text, whatever body came with it.
  for (const [section_id, op, body, conflict] of [
    ["own", "replace", "Mine"],
    ["same", "replace", "Mine"],
    ["dropped", "remove"],
    ["dropped", "append", "Mine", ["C", "", "Mine"]],
    ["changed", "append", "Mine"],
    ["changed", "replace", "New\n"],
    ["changed", "replace", "Mine", ["B", "New", "Mine"]],
    ["changed", "remove", "Stale", ["B", "New", ""]],
  ] as const) {
    const plan = planContentMerge(before, after, [
      { tier: "company", owner: "a", source: "overlay", section_id, op, body },
    ]);
    const found = plan.conflicts.map(({ base_before, base_after, mine }) => [base_before, base_after, mine]);
    assert.deepEqual([found[0], plan.clean.length], [conflict, conflict ? 0 : 1], `${op} ${section_id}`);
  }
});

test("two documents are compared by heading", () => {
  // The answer follows the order of the second document, with removed sections at the end. A is
  // left out, since "1 " and "1" count as equal.
  assert.deepEqual(diffSkillMarkdown(manual({ A: "1", B: "2", C: "3" }), "## D\n4\n## B\n5\n## A\n1 "), [
    { heading: "D", change: "added", after: "4" },
    { heading: "B", change: "changed", before: "2", after: "5" },
    { heading: "C", change: "removed", before: "3" },
  ]);
  assert.deepEqual(diffSkillMarkdown(undefined, manual({ A: "1" })), [{ heading: "A", change: "added", after: "1" }]);
});
