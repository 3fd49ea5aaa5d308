/*
 * Compares versions of a skill's text by section. For a brand's edits it weighs each against the
 * old and the new base, and sorts it into those that can be kept and those that a person must
 * settle, with all three texts at hand. For two whole documents it lists what was added, changed
 * or removed. It only returns its findings and leaves its input as it was.
 */
import { isSameBody } from "../documents/body-text.ts";
import { splitFrontmatter } from "../documents/frontmatter.ts";
import { type RawSection, type SkillSection, splitSections } from "../documents/sections.ts";
import type { SkillEdit } from "../registry/section-edits.ts";

export interface MergeConflict extends SkillEdit {
  heading: string;
  base_before: string;
  /** Empty where the new base has dropped the section. */
  base_after: string;
  /** Empty for a removal. */
  mine: string;
}

export interface MergePlan {
  clean: SkillEdit[];
  conflicts: MergeConflict[];
}

export interface SectionChange {
  heading: string;
  change: "added" | "changed" | "removed";
  before?: string;
  after?: string;
}

/** Which of a brand's edits outlast the step from one base to the next, and which need a person. */
export function planContentMerge(
  before: readonly SkillSection[],
  after: readonly SkillSection[],
  edits: readonly SkillEdit[],
): MergePlan {
  const plan: MergePlan = { clean: [], conflicts: [] };
  for (const edit of edits) {
    const [old, next] = [before, after].map((base) => base.find(({ id }) => id === edit.section_id));
    // An edit to a section that the old base didn't have can't clash with a change of that base.
    if (!old || survives(edit, old, next)) {
      plan.clean.push(edit);
      continue;
    }
    const mine = edit.op === "remove" ? "" : (edit.body ?? "");
    const { heading } = next ?? old;
    plan.conflicts.push({ ...edit, heading, base_before: old.body, base_after: next?.body ?? "", mine });
  }
  return plan;
}

/**
 * Say the base went from "A" to "B". Replacing with "B" survives, as the base now says the same;
 * replacing with "C" or removing conflicts. Once the section is gone, only a removal survives.
 */
function survives({ op, body = "" }: SkillEdit, old: SkillSection, next: SkillSection | undefined): boolean {
  if (!next) return op === "remove";
  return op === "append" || isSameBody(old.body, next.body) || (op === "replace" && isSameBody(body, next.body));
}

/** Section by section, matched by heading. */
export function diffSkillMarkdown(before: string | undefined, after: string): SectionChange[] {
  const unmatched = new Map(sectionsOf(before ?? "").map(({ heading, body }) => [heading, body]));
  const changes: SectionChange[] = [];
  for (const { heading, body } of sectionsOf(after)) {
    const old = unmatched.get(heading);
    unmatched.delete(heading);
    // An empty body is still a match, hence the test for undefined.
    if (old === undefined) changes.push({ heading, change: "added", after: body });
    else if (!isSameBody(old, body)) changes.push({ heading, change: "changed", before: old, after: body });
  }
  // What no heading claimed is left over, so a renamed section shows as one added and one removed.
  for (const [heading, body] of unmatched) changes.push({ heading, change: "removed", before: body });
  return changes;
}

function sectionsOf(markdown: string): RawSection[] {
  try {
    return splitSections(splitFrontmatter(markdown).body);
  } catch {
    // A document without front matter can still be compared.
    return splitSections(markdown);
  }
}
