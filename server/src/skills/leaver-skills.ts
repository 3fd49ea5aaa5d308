/*
 * Handles the personal skill layers of somebody who leaves, by passing each request to the
 * registry under this brand's workspace id. Archiving and erasing both give a number, and
 * archiving also records the successor and the time.
 */
import type { MemorySkillRegistry } from "@plenvaro/skills";
import type { Brand } from "../assembly/brand.ts";
import type { ArchivedOverlay, Succession } from "../organizations/people/people-slots.ts";

/** What becomes of a leaver's own layer. Their layers in other brands stay. */
export interface LeaverSkills {
  archive(succession: Succession): number;
  erase(succession: Succession): number;
  listArchived(owner?: string): ArchivedOverlay[];
}

export function createLeaverSkills({ id: workspace_id, clock }: Brand, registry: MemorySkillRegistry): LeaverSkills {
  return {
    archive({ person_id: owner, handover_to: successor }) {
      const notes = { reason: "离职", successor };
      return registry.archivePersonalOverlays({ workspace_id, owner }, clock.now(), notes).length;
    },

    erase: ({ person_id: owner }) => registry.erasePersonalLayers({ workspace_id, owner }),

    // The parameter is called `leaver` because each entry brings an `owner` of its own.
    listArchived: (leaver) =>
      registry.listArchivedOverlays({ workspace_id, owner: leaver }).map((entry) => {
        const { skill, owner, ops, base_version, archived_at, reason } = entry;
        // Naming the fields keeps anything else that the registry holds on an entry out of the
        // answer.
        return { skill, owner, ops, base_version, archived_at, reason };
      }),
  };
}
