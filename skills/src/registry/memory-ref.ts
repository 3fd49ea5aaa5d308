import { type SkillTier, TIER_ORDER } from "./layers.ts";

/** By the first letter of a memory entry's id. */
export const MEMORY_SOURCE: ReadonlyMap<string, MemoryRef["source"]> = new Map([
  ["m", "manual"],
  ["p", "promoted"],
]);

/** What a memory entry mirrors: a "manual" one a section of a record, any other the operations of an overlay. */
export interface MemoryRef {
  source: "manual" | "promoted";
  tier: SkillTier;
  owner: string;
  skill: string;
  section_id: string;
}

export function parseMemoryRef(id: string): MemoryRef | undefined {
  const [letter = "", tierName, owner, skill, section_id, ...rest] = id.split(":");
  const source = MEMORY_SOURCE.get(letter);
  const tier = TIER_ORDER.find((known) => known === tierName);
  if (!source || !tier || !owner || !skill || !section_id || rest.length > 0) return undefined;
  return { source, tier, owner, skill, section_id };
}
