import type { PromptSection } from "@plenvaro/contracts/runs";
import type { ResolvedSkill, ResolveOptions } from "./registry/compose.ts";
import type { SkillActor } from "./registry/layers.ts";
import type { MemorySkillRegistry } from "./registry/skill-registry.ts";

/** After who the agent is, and before its memory. */
export const SKILL_SECTION_ORDER = 40;
export const SKILL_INDEX_ORDER = 59;

export interface RunSkills extends ResolveOptions {
  /** Those of the run's role. One that is not "on_demand" is loaded whole. */
  skills: readonly { name: string; load?: string }[];
  registry: Pick<MemorySkillRegistry, "resolve">;
  actor: SkillActor;
}

export interface SkillIndexEntry {
  name: string;
  description: string;
}

export function skillPromptSections(run: RunSkills): PromptSection[] {
  const whole = run.skills.filter(({ load }) => load !== "on_demand");
  return resolveAll(whole, run).map(({ name, markdown }, index) => {
    return { id: `skill_${name}`, name, order: SKILL_SECTION_ORDER + index, text: markdown.trim() };
  });
}

export function onDemandSkillIndex(run: RunSkills): SkillIndexEntry[] {
  const onDemand = run.skills.filter(({ load }) => load === "on_demand");
  return resolveAll(onDemand, run).map(({ name, description }) => ({
    name,
    description: description.replace(/\s+/g, " "),
  }));
}

/** `tool` is the name of the run's tool that reads a skill. */
export function skillIndexSection(entries: readonly SkillIndexEntry[], tool: string): PromptSection | undefined {
  if (entries.length === 0) return undefined;
  const lines = [
    `这条职责还有下面几本技能手册，这次没有整本放进来。碰到对应的事，先用 ${tool} 按名字读那一本，再动手；读到的是这家公司现在用的版本。`,
    ...entries.map(({ name, description }) => (description ? `- ${name}：${description}` : `- ${name}`)),
  ];
  return { id: "skill_index", name: "可用技能", order: SKILL_INDEX_ORDER, text: lines.join("\n") };
}

/** By name, so that the start of the prompt stays the same however the role lists them. */
function resolveAll(skills: RunSkills["skills"], run: RunSkills): ResolvedSkill[] {
  const { registry, actor, omit_added_sections_from } = run;
  return [...new Set(skills.map(({ name }) => name))]
    .sort()
    .flatMap((name) => registry.resolve(name, actor, { omit_added_sections_from }) ?? [])
    .filter(({ markdown }) => markdown !== "");
}
