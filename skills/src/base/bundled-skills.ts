import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { readTextFile } from "@plenvaro/core";
import { splitFrontmatter } from "../documents/frontmatter.ts";
import { compareSkillVersions } from "../documents/versions.ts";
import { BUNDLED_SOURCE } from "../registry/layers.ts";
import type { MemorySkillRegistry } from "../registry/skill-registry.ts";
import { SkillError } from "../skill-error.ts";
import { isSkillName, type ReadSkill, readSkillWith, SKILL_FILE } from "./read-skill.ts";

export const BUNDLED_SKILLS_DIR = join(import.meta.dirname, "..", "..", "bundled");

/** Every packaged role loads it whole, so a lesson that belongs to no other skill takes effect there. */
export const DEFAULT_SKILL_NAME = "work-basics";

export function listBundledSkills(dir = BUNDLED_SKILLS_DIR): string[] {
  return readdirSync(dir)
    .filter((name) => isSkillName(name) && existsSync(join(dir, name, SKILL_FILE)))
    .sort();
}

/** From the directory `name` in `dir`, which may be the expanded tree of an update too. */
export function readBundledSkill(name: string, dir = BUNDLED_SKILLS_DIR): ReadSkill {
  // The metadata of an official skill names further files, and must not reach outside its directory with them.
  const read = (path: string): string | undefined =>
    path.split(/[/\\]/).includes("..") ? undefined : readTextFile(join(dir, name, path));
  function text(path: string): string {
    const content = read(path);
    if (content === undefined) throw new SkillError("not_found", `${name} 缺文件：${path}`);
    return content;
  }
  return readSkillWith(name, { has: (path) => existsSync(join(dir, name, path)), text }, `没有这个自带技能：${name}`);
}

export function bundledSkillVersion(markdown: string): string {
  return splitFrontmatter(markdown).frontmatter.extra.version ?? "1.0.0";
}

/** Puts the shipped skills into the package tier, unless that has the same version or a newer one. */
export function seedBundledSkills(
  registry: MemorySkillRegistry,
  { dir = BUNDLED_SKILLS_DIR }: { dir?: string } = {},
): Record<"seeded" | "replaced" | "skipped", string[]> {
  const result = { seeded: [] as string[], replaced: [] as string[], skipped: [] as string[] };
  for (const name of listBundledSkills(dir)) {
    const { markdown, evals } = readBundledSkill(name, dir);
    const version = bundledSkillVersion(markdown);
    const current = registry.peek(name, "package");
    if (current && compareSkillVersions(version, current.version) <= 0) {
      result.skipped.push(name);
      continue;
    }
    const source = { package: BUNDLED_SOURCE, version };
    registry.putFromMarkdown({
      markdown,
      tier: "package",
      owner: "package",
      version,
      evals: evals.map(({ id }) => id),
      source,
    });
    result[current ? "replaced" : "seeded"].push(name);
  }
  return result;
}
