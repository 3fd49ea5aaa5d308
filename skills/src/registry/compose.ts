import { renderFrontmatter } from "../documents/frontmatter.ts";
import { renderSections, type SkillSection } from "../documents/sections.ts";
import type { OverlayOp, SkillOverlay, SkillRecord, SkillTier } from "./layers.ts";

/** A skill as it reads for one actor. */
export interface ResolvedSkill {
  readonly name: string;
  /** Of its farthest record, which is what overlays are written against. */
  readonly version: string;
  /** The nearest tier that has a say in it. */
  readonly tier: SkillTier;
  readonly description: string;
  readonly sections: readonly Readonly<SkillSection>[];
  /** Empty when no section is left. */
  readonly markdown: string;
}

export interface ResolveOptions {
  /** These tiers only change sections. Those that they add are left out, as for a prompt that has them as memory. */
  omit_added_sections_from?: readonly SkillTier[];
}

/** What an actor finds at one tier. */
export interface TierLayer {
  tier: SkillTier;
  record?: SkillRecord;
  description?: string;
  overlay?: SkillOverlay;
}

const ADDED_HEADING = "补充";

/**
 * Lays the tiers over each other, the farthest first, and in each the overlay over the record. A section takes the
 * place of the one with its id, and any other goes to the end.
 */
export function composeSkill(name: string, layers: TierLayer[], options: ResolveOptions): ResolvedSkill | undefined {
  const present = layers.filter(({ record, overlay }) => record !== undefined || (overlay?.ops.length ?? 0) > 0);
  const nearest = present.at(-1);
  if (!nearest) return undefined;

  const byId = new Map<string, SkillSection>();
  for (const { tier, record, overlay } of present) {
    const mayAdd = !options.omit_added_sections_from?.includes(tier);
    for (const section of record?.sections ?? []) {
      if (mayAdd || byId.has(section.id)) byId.set(section.id, structuredClone(section));
    }
    for (const op of overlay?.ops ?? []) {
      if (op.op === "remove") byId.delete(op.section_id);
      else if (mayAdd || byId.has(op.section_id)) byId.set(op.section_id, changed(byId.get(op.section_id), op));
    }
  }

  const sections = [...byId.values()];
  const description = present.findLast((layer) => layer.description !== undefined)?.description;
  const body = renderSections(sections);
  return {
    name,
    version: present.find(({ record }) => record)?.record?.version ?? "0.0.0",
    tier: nearest.tier,
    description: description ?? "",
    sections,
    markdown: body && `${renderFrontmatter({ name, description, extra: {}, order: [] })}\n\n${body}\n`,
  };
}

/** An operation on a section that is gone starts one: what a person wrote doesn't vanish with an update. */
function changed(section: SkillSection | undefined, operation: OverlayOp): SkillSection {
  const { op, section_id: id, body = "", heading = ADDED_HEADING, origin } = operation;
  if (!section) return { id, heading, body, ...(origin !== undefined && { origin }) };
  if (op === "replace") return { ...section, body, ...(origin !== undefined && { origin }) };
  return { ...section, body: [section.body, body].filter((text) => text.trim() !== "").join("\n\n") };
}
