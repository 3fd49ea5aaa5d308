import type { SkillsPort } from "@plenvaro/api/routes/skills";
import type { CatalogEntry } from "@plenvaro/catalog/standing";
import type { Actor } from "@plenvaro/contracts";
import type { LinkedSkills } from "@plenvaro/knowledge";
import type { SkillActor, SkillOverlay, Skills } from "@plenvaro/skills";
import type { Brand } from "../assembly/brand.ts";
import { organizations } from "../organizations/feature.ts";
import { positionOf } from "../positions/index.ts";
import { createLayerAccess, type LayerAccess } from "./layer-access.ts";
import { createLeaverSkills, type LeaverSkills } from "./leaver-skills.ts";
import { createLinkedSkills } from "./linked-skills.ts";
import { createOverlayChanges, type OverlayChanges } from "./overlay-changes.ts";
import { createRunSkills, type RunSkills } from "./run-skills.ts";
import { createSkillDesk } from "./skill-desk.ts";

/** One brand's skills. `registry` is the server's, so every call into it names the brand. */
export interface BrandSkills extends Skills {
  /** Whom the registry resolves a skill for, when this actor's run reads it. */
  actorOf(actor: Actor): SkillActor;
  access: LayerAccess;
  /** For the routes. */
  desk: SkillsPort;
  runs: RunSkills;
  changes: OverlayChanges;
  /** For offboarding. */
  leavers: LeaverSkills;
  /** For memory. */
  linked: LinkedSkills;
  /** Gives a fork the layers of the packaged position that it came from. Returns their number. */
  movePosition(move: { from: string; to: string }): number;
  /** The skills in which a person has a layer of their own, by the names that people know. */
  learnedBy(person_id: string): string[];
  /** One for each skill that somebody has changed for themselves. */
  catalogEntries(): CatalogEntry[];
}

export function createBrandSkills(brand: Brand, library: Skills): BrandSkills {
  const { id: workspace_id, server } = brand;
  const { registry } = library;
  const chart = server.shared(organizations).chartOf(workspace_id);
  const access = createLayerAccess(brand, chart);
  const changes = createOverlayChanges(brand, registry);

  function actorOf({ person_id, role_id, assignment_id }: Actor): SkillActor {
    // Every run asks, and most brands have no layer that would make the search for the position worth it.
    const isPlaced = role_id !== undefined && registry.hasLayersAt("position", workspace_id);
    const position_id = isPlaced ? positionOf(chart, role_id, assignment_id).position_id : undefined;
    return { workspace_id, person_id, role_id, position_id };
  }

  const personalOverlays = (): SkillOverlay[] =>
    registry.exportUpperLayers(workspace_id).overlays.filter(({ tier, ops }) => tier === "personal" && ops.length > 0);

  return {
    ...library,
    actorOf,
    access,
    changes,
    desk: createSkillDesk({ brand, registry, access, changes, actorOf }),
    runs: createRunSkills(registry, actorOf),
    leavers: createLeaverSkills(brand, registry),
    linked: createLinkedSkills(registry),

    movePosition({ from, to }) {
      const { overlays } = registry.exportUpperLayers(workspace_id);
      const moving = overlays.filter(({ tier, owner, ops }) => tier === "position" && owner === from && ops.length > 0);
      for (const overlay of moving) {
        registry.setOverlay({ ...overlay, owner: to });
        registry.setOverlay({ ...overlay, ops: [] });
      }
      return moving.length;
    },

    learnedBy: (person_id) =>
      personalOverlays()
        .filter(({ owner }) => owner === person_id)
        .map(({ skill }) => registry.frontmatterOf(skill, { workspace_id, person_id })?.extra.display_name ?? skill),

    catalogEntries() {
      const bySkill = Map.groupBy(personalOverlays(), ({ skill }) => skill);
      return [...bySkill].map(([skill, overlays]) => ({
        kind: "skill",
        id: `skill:${skill}`,
        workspace_id,
        title: skill,
        // What they changed is theirs alone.
        summary: `${overlays.length} 位同事给这本手册加了自己的改动`,
        owner: overlays[0]?.owner ?? "",
        layer: "personal",
        used_by_positions: [],
        runs_30d: 0,
        target: `skill:${skill}`,
      }));
    },
  };
}
