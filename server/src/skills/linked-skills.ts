import type { LinkedSkills, MemoryItem } from "@plenvaro/knowledge";
import {
  dropSection,
  type MemorySkillRegistry,
  parseMemoryRef,
  rewriteSection,
  type SectionPlace,
} from "@plenvaro/skills";

/** When a person rewords or deletes a memory entry that mirrors a section of a skill, the section follows. */
export function createLinkedSkills(registry: MemorySkillRegistry): LinkedSkills {
  return {
    async setBody(item, body, heading) {
      const place = placeOf(item);
      if (place) rewriteSection(registry, place, { body, heading });
    },

    async drop(item) {
      const place = placeOf(item);
      if (place) dropSection(registry, place);
    },
  };
}

function placeOf({ id, workspace_id }: MemoryItem): SectionPlace | undefined {
  const ref = parseMemoryRef(id);
  return ref && { ...ref, workspace_id, source: ref.source === "manual" ? "layer" : "overlay" };
}
