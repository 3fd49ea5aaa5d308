import type { OverlayOp, SkillRecord, SkillTier, UpperLayers } from "./layers.ts";
import type { MemorySkillRegistry } from "./skill-registry.ts";

/** One section in one owner's layer: in their record ("layer"), or as the target of their overlay. */
export interface EditPlace {
  tier: SkillTier;
  owner: string;
  source: "layer" | "overlay";
  section_id: string;
}

/** What a brand has changed about a section of a skill's base. A section of a record counts as "replace". */
export interface SkillEdit extends EditPlace {
  op: OverlayOp["op"];
  body?: string;
}

export interface SectionPlace extends EditPlace {
  workspace_id: string;
  skill: string;
}

export function editsOf({ records, overlays }: UpperLayers, baseIds: ReadonlySet<string>): SkillEdit[] {
  const ofRecords = records.flatMap((record) =>
    record.sections
      .filter(({ id }) => baseIds.has(id))
      .map(({ id, body }): SkillEdit => {
        return {
          tier: record.tier,
          owner: ownerOfRecord(record),
          source: "layer",
          op: "replace",
          section_id: id,
          body,
        };
      }),
  );
  const ofOverlays = overlays.flatMap(({ tier, owner, ops }) =>
    ops.map(({ op, section_id, body }): SkillEdit => {
      return { tier, owner, source: "overlay", op, section_id, ...(body !== undefined && { body }) };
    }),
  );
  return [...ofRecords, ...ofOverlays];
}

export function ownerOfRecord({ scope_id, owner, workspace_id }: SkillRecord): string {
  return scope_id ?? owner ?? workspace_id ?? "";
}

/** Gives the section, or each operation on it, a new text. Where the layer has neither, nothing happens. */
export function rewriteSection(
  registry: MemorySkillRegistry,
  place: SectionPlace,
  { body, heading }: { body: string; heading?: string },
): void {
  changeSection(registry, place, (old) => [{ ...old, body, ...(heading !== undefined && { heading }) }]);
}

/** Takes the section, or each operation on it, out of the layer, so that what lies below shows again. */
export function dropSection(registry: MemorySkillRegistry, place: SectionPlace): void {
  changeSection(registry, place, () => []);
}

function changeSection(
  registry: MemorySkillRegistry,
  { workspace_id, skill, tier, owner, source, section_id }: SectionPlace,
  replacementOf: <Part extends object>(part: Part) => Part[],
): void {
  if (source === "overlay") {
    const overlay = registry.getOverlay(skill, tier, owner, workspace_id);
    if (!overlay?.ops.some((op) => op.section_id === section_id)) return;
    const ops = overlay.ops.flatMap((op) => (op.section_id === section_id ? replacementOf(op) : op));
    registry.setOverlay({ ...overlay, ops });
    return;
  }
  const { records } = registry.listUpperLayers(skill, workspace_id);
  const record = records.find((candidate) => candidate.tier === tier && ownerOfRecord(candidate) === owner);
  if (!record?.sections.some(({ id }) => id === section_id)) return;
  const sections = record.sections.flatMap((section) => (section.id === section_id ? replacementOf(section) : section));
  registry.put({ ...record, sections });
}
