/*
 * Answers the skills API for one brand by joining the registry, which stores skills and overlays,
 * with the access rules for layers. Reading or setting an overlay first resolves the skill as the
 * actor sees it, then asks `access` for the layer's owner, and only then touches the registry.
 * Changes to overlays pass through `announced`, which records a brand event and hands the stored
 * overlay back as the answer.
 */
import { isDeepStrictEqual } from "node:util";
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { SkillsPort, SkillSummary } from "@plenvaro/api/routes/skills";
import type { Actor } from "@plenvaro/contracts";
import type { MemorySkillRegistry, OverlayOp, ResolvedSkill, SkillActor, SkillOverlay } from "@plenvaro/skills";
import type { Brand } from "../assembly/brand.ts";
import type { LayerAccess } from "./layer-access.ts";
import type { OverlayChanges } from "./overlay-changes.ts";

interface SkillDeskDeps {
  brand: Brand;
  registry: MemorySkillRegistry;
  access: LayerAccess;
  changes: OverlayChanges;
  actorOf: (actor: Actor) => SkillActor;
}

/** What people do with skills. */
export function createSkillDesk({ brand, registry, access, changes, actorOf }: SkillDeskDeps): SkillsPort {
  const workspace_id = brand.id;

  function requireSkill(actor: Actor, name: string): ResolvedSkill {
    const skill = registry.resolve(name, actorOf(actor));
    if (!skill) throw new ApiError("not_found", `没有这个技能：${name}`);
    return skill;
  }

  function summaryOf(actor: Actor, { name, description, version, tier }: ResolvedSkill): SkillSummary {
    const extra = registry.frontmatterOf(name, actorOf(actor))?.extra ?? {};
    // Missing fields fall back to the skill's own name and description. `positions` is one string,
    // cut at whitespace, commas of both widths and square brackets: "[sales, support]" gives
    // ["sales", "support"], and an empty string gives [].
    const { display_name = name, summary = description, positions = "" } = extra;
    return { name, display_name, summary, positions: positions.match(/[^\s,，[\]]+/g) ?? [], version, tier };
  }

  /** The event never holds the text. */
  function announced({ person_id }: Actor, overlay: SkillOverlay): SkillOverlay {
    const { skill, tier, owner, ops, version } = overlay;
    // Callers pass the result of the overlay change as the argument, so a change that throws
    // leaves no event.
    brand.events.append({
      type: "skill.overlay.changed",
      actor: { kind: "person", id: person_id },
      subject: { type: "skill", id: skill },
      payload: { skill, tier, owner, status: "applied", ops: ops.length, version },
    });
    return overlay;
  }

  return {
    list(actor) {
      const reader = actorOf(actor);
      // Names that this reader can't resolve drop out here, because `flatMap` flattens the empty
      // array away.
      const readable = registry.names(workspace_id).flatMap((name) => registry.resolve(name, reader) ?? []);
      return readable.map((skill) => summaryOf(actor, skill));
    },

    get(actor, name) {
      const skill = requireSkill(actor, name);
      return { ...summaryOf(actor, skill), sections: skill.sections, markdown: skill.markdown };
    },

    getOverlay(actor, skill, layer) {
      const { version: base_version } = requireSkill(actor, skill);
      const [{ tier }, owner] = [layer, access.readable(actor.person_id, layer)];
      const stored = registry.getOverlay(skill, tier, owner, workspace_id);
      // A layer without an overlay reads as version 0 with no ops, based on the version that the
      // actor resolves now.
      return stored ?? { skill, tier, owner, workspace_id, ops: [], base_version, version: 0 };
    },

    setOverlay(actor, skill, layer, { ops, base_version }) {
      requireSkill(actor, skill);
      const owner = access.writable(actor.person_id, layer);
      return announced(actor, registry.setOverlay({ skill, tier: layer.tier, owner, workspace_id, ops, base_version }));
    },

    adoptArchived(actor, skill, leaver) {
      const [archived] = registry.listArchivedOverlays({ workspace_id, owner: leaver, skill });
      if (!archived) throw new ApiError("not_found", "这位同事没有归档过这本手册的个人层");
      if (archived.successor !== actor.person_id && !holdsOwnerRole(brand.server, actor)) {
        throw new ApiError("forbidden", "只有接手人或这个品牌的所有者能采纳");
      }
      const layer = { skill, tier: "department", owner: workspace_id, workspace_id } as const;
      // An overlay that the department already has keeps its `base_version`. Where there is none,
      // the archived one supplies it, with the ops emptied so that they still go through the
      // filter below.
      const { ops, base_version } = registry.getOverlay(skill, layer.tier, layer.owner, workspace_id) ?? {
        ...archived,
        ops: [],
      };
      // A rule of theirs may have been promoted since, into a section of its own.
      const isHeld = (op: OverlayOp): boolean =>
        ops.some((held) => isDeepStrictEqual(held, op) || (op.op === "append" && held.body === op.body));
      // With A and B in the department layer and B and C in the archive, C alone is adopted, and
      // A, B, C is stored.
      const adopted = archived.ops.filter((op) => !isHeld(op));
      return announced(actor, registry.setOverlay({ ...layer, ops: [...ops, ...adopted], base_version }));
    },

    undoChange: (actor, change_id) => announced(actor, changes.undo(change_id)),
  };
}
