/*
 * Adapts the in-memory skill registry to a run: each call first turns the contracts' actor into
 * the registry's own through `actorOf`, then looks up a skill's tier, its markdown or the prompt
 * sections for a role.
 */
import type { Actor } from "@plenvaro/contracts";
import type { PromptSection } from "@plenvaro/contracts/runs";
import {
  type MemorySkillRegistry,
  onDemandSkillIndex,
  type SkillActor,
  skillIndexSection,
  skillPromptSections,
} from "@plenvaro/skills";
import { READ_SKILL_TOOL } from "@plenvaro/stand-ins/direct";
import type { RunOpening } from "../runs/run-part.ts";
import type { SkillRegistry } from "../runs/tools/read-skill.ts";

export interface RunSkills extends SkillRegistry {
  /** The skills that the role loads whole, and the index of its others. */
  sectionsFor(run: RunOpening): PromptSection[];
}

export function createRunSkills(registry: MemorySkillRegistry, actorOf: (actor: Actor) => SkillActor): RunSkills {
  return {
    // A name that doesn't resolve still gets the tier "package", while `textOf` gives undefined
    // for it, so the text tells whether this actor has the skill.
    tierOf: (name, actor) => registry.resolve(name, actorOf(actor))?.tier ?? "package",
    textOf: (name, actor) => registry.resolve(name, actorOf(actor))?.markdown,

    sectionsFor({ role, actor }) {
      const run = { skills: role.skills, registry, actor: actorOf(actor) };
      const index = skillIndexSection(onDemandSkillIndex(run), READ_SKILL_TOOL);
      return [...skillPromptSections(run), ...(index ? [index] : [])];
    },
  };
}
