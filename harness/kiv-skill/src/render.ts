/*
 * Builds the tagged text in which a loaded skill reaches the model: first where its resources are,
 * then its instructions. The resource hint depends on the kind of base, and without a base it
 * names the provider.
 */
import type { SkillDefinition } from "./skill.ts";

export type SkillContent = Pick<SkillDefinition, "name" | "provider" | "resourceBase" | "content">;

const AS_NEEDED = "Load referenced resources only as needed.";

/** A loaded skill as the model gets it. */
export function renderSkillContent(skill: SkillContent): string {
  return [
    `<skill_content name="${escapeText(skill.name).replaceAll('"', "&quot;")}">`,
    "<skill_resources>",
    ...resourceHints(skill),
    "</skill_resources>",
    "",
    "<skill_instructions>",
    skill.content,
    "</skill_instructions>",
    "</skill_content>",
  ].join("\n");
}

export function escapeText(text: string): string {
  // The ampersand must go first; otherwise the "&lt;" made from "<" would turn into "&amp;lt;".
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

function resourceHints({ resourceBase: base, provider }: SkillContent): [string, string] {
  // There is no default case: with the declared return type, strict type checking reports a new
  // kind that is not handled here. A skill without a base lands in the undefined case.
  switch (base?.kind) {
    case undefined:
      return [`Resources for this skill are managed by provider "${escapeText(provider)}".`, AS_NEEDED];
    case "directory":
      return [
        `Base directory for this skill: ${escapeText(base.path)}`,
        `Resolve relative paths mentioned by this skill against the base directory before using them. ${AS_NEEDED}`,
      ];
    case "url":
      return [
        `Base URL for this skill: ${escapeText(base.url)}`,
        `Resolve relative URLs mentioned by this skill against the base URL before using them. ${AS_NEEDED}`,
      ];
    case "opaque":
      return [`Resources for this skill: ${escapeText(base.description)}`, AS_NEEDED];
  }
}
