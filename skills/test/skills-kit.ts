/*
 * Gives the tests a set of skills with a fixed clock, the markdown of a sample skill, and a
 * directory that is gone after the test.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { createSkills, type Skills, type SkillsOptions } from "../src/index.ts";

export const NOW = "2026-03-02T02:00:00.000Z";

export function skillsWith(options: Partial<SkillsOptions> = {}): Skills {
  return createSkills({
    clock: { now: () => NOW },
    random: Math.random,
    // An unexpected report fails the test. `options` is spread last, so a test that wants reports
    // can pass its own.
    report: (what) => assert.fail(what),
    ...options,
  });
}

/** The skill "care", with these bodies by heading. */
export function manual(sections: Record<string, string>, version = "1.0.0"): string {
  const body = Object.entries(sections).map(([heading, text]) => `## ${heading}\n\n${text}`);
  return [`---\nname: care\ndescription: Answering\nversion: ${version}\n---`, ...body].join("\n\n");
}

export function scratch(t: TestContext): string {
  const dir = mkdtempSync(join(tmpdir(), "skills-"));
  // Registered at once, so the directory is removed even when the test fails.
  t.after(() => rmSync(dir, { recursive: true, force: true }));
  return dir;
}
