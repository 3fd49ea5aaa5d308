import { isDeepStrictEqual } from "node:util";
import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import { compareText } from "../documents/body-text.ts";
import { type SkillFrontmatter, splitFrontmatter } from "../documents/frontmatter.ts";
import { type SkillSection, splitSections } from "../documents/sections.ts";
import type { SidecarEntry, SidecarStore } from "../documents/sidecar.ts";
import { composeSkill, type ResolvedSkill, type ResolveOptions } from "./compose.ts";
import {
  type ArchivedOverlay,
  isContentUpdate,
  overlayKey,
  overlayOwnerOf,
  recordKey,
  scopeOfActor,
  type SkillActor,
  type SkillOverlay,
  type SkillRecord,
  type SkillScope,
  type SkillTier,
  TIER_ORDER,
  type UpperLayers,
} from "./layers.ts";
import {
  concealedEntryOf,
  derivedSectionId,
  entryOf,
  isConcealed,
  type SectionDraft,
  withSectionIds,
} from "./section-ids.ts";

export type RecordDraft = Omit<SkillRecord, "sections"> & { sections: readonly SectionDraft[] };
export type MarkdownRecord = Omit<SkillRecord, "name" | "sections" | "evals"> & { markdown: string; evals?: string[] };

/** One person in one brand. */
export interface LayerOwner {
  workspace_id: string;
  owner: string;
}

interface Stored {
  record: SkillRecord;
  /** Only of a record that was put as Markdown. */
  frontmatter?: SkillFrontmatter;
}

const isUpper = ({ tier }: { tier: SkillTier }): boolean => tier !== "package";
const keyOfOverlay = ({ skill, tier, owner, workspace_id }: SkillOverlay): string =>
  overlayKey(skill, tier, owner, workspace_id);
const keyOfArchived = ({ skill, from_tier, owner, workspace_id }: ArchivedOverlay): string =>
  overlayKey(skill, from_tier, owner, workspace_id);

/** Every layer of every skill, of all brands. It checks no rights, keeps copies, and hands out copies. */
export class MemorySkillRegistry {
  /** After each change above the package tier, to save it. When it throws, the change is taken back. */
  onChange?: () => void;

  private readonly sidecar: SidecarStore;
  private readonly nextId: () => string;
  private records = new Map<string, Stored>();
  private overlays = new Map<string, SkillOverlay>();
  private archive = new Map<string, ArchivedOverlay>();
  private readonly resolved = new Map<string, ResolvedSkill>();

  constructor(sidecar: SidecarStore, nextId: () => string) {
    this.sidecar = sidecar;
    this.nextId = nextId;
  }

  put(draft: RecordDraft): void {
    const sections = withSectionIds(draft.sections, {
      current: [],
      known: this.knownSections(draft),
      newId: this.nextId,
    });
    this.store({ record: structuredClone({ ...draft, sections }) });
  }

  putFromMarkdown({ markdown, evals = [], ...layer }: MarkdownRecord): void {
    const { frontmatter } = splitFrontmatter(markdown);
    const { name } = frontmatter;
    const sections = this.parse(markdown, this.find(name, layer.tier, layer)?.record.sections);
    this.store({ record: structuredClone({ ...layer, name, evals, sections }), frontmatter });
  }

  /** The sections with the ids that they would get as the next version of `current`. It stores nothing. */
  parse(markdown: string, current: readonly SkillSection[] = []): SkillSection[] {
    const { frontmatter, body } = splitFrontmatter(markdown);
    const { name } = frontmatter;
    return withSectionIds(splitSections(body), {
      current,
      known: this.knownSections({ name, tier: "package" }),
      newId: (heading, attempt) => derivedSectionId(name, heading, attempt),
    });
  }

  /** At the package tier, a brand without a base of its own gets the shipped record. */
  peek(name: string, tier: SkillTier, scope: SkillScope = {}): SkillRecord | undefined {
    return structuredClone(this.find(name, tier, scope)?.record);
  }

  /** Only the record of exactly this scope. */
  drop(name: string, tier: SkillTier, scope: SkillScope): void {
    this.change(tier, () => this.records.delete(recordKey(name, tier, scope)));
  }

  /** The answer is frozen, and is the same object until any layer changes. */
  resolve(name: string, actor: SkillActor, options: ResolveOptions = {}): ResolvedSkill | undefined {
    const { workspace_id, person_id, department_id, position_id, role_id } = actor;
    const key = JSON.stringify([name, workspace_id, person_id, department_id, position_id, role_id, options]);
    const cached = this.resolved.get(key);
    if (cached) return cached;

    const layers = TIER_ORDER.map((tier) => {
      const { record, frontmatter } = this.find(name, tier, scopeOfActor(tier, actor)) ?? {};
      const overlay = this.overlays.get(overlayKey(name, tier, overlayOwnerOf(tier, actor), workspace_id));
      return { tier, record, description: frontmatter?.description, overlay };
    });
    const skill = composeSkill(name, layers, options);
    // A name may come from outside: misses are not kept, or the cache would grow without end.
    if (skill) this.resolved.set(key, deepFreeze(skill));
    return skill;
  }

  getOverlay(skill: string, tier: SkillTier, owner: string, workspace_id: string): SkillOverlay | undefined {
    return structuredClone(this.overlays.get(overlayKey(skill, tier, owner, workspace_id)));
  }

  setOverlay(overlay: Omit<SkillOverlay, "version">): SkillOverlay {
    const key = overlayKey(overlay.skill, overlay.tier, overlay.owner, overlay.workspace_id);
    const stored = { ...overlay, version: (this.overlays.get(key)?.version ?? 0) + 1 };
    this.change(overlay.tier, () => this.overlays.set(key, structuredClone(stored)));
    return stored;
  }

  /** Of one skill in one brand, with the personal layers of all its people. */
  listUpperLayers(name: string, workspace_id: string): UpperLayers {
    const { records, overlays } = this.exportUpperLayers(workspace_id);
    return {
      records: records.filter((record) => record.name === name),
      overlays: overlays.filter(({ skill }) => skill === name),
    };
  }

  /** Of all brands, when none is named. */
  exportUpperLayers(workspace_id?: string): UpperLayers {
    const isWanted = (layer: SkillRecord | SkillOverlay): boolean =>
      isUpper(layer) && (workspace_id === undefined || layer.workspace_id === workspace_id);
    return structuredClone({
      records: [...this.records.values()].map(({ record }) => record).filter(isWanted),
      overlays: [...this.overlays.values()].filter(isWanted),
    });
  }

  /** Loads what was saved, which counts as no change. */
  importUpperLayers(saved: UpperLayers & { archive?: ArchivedOverlay[] }): { records: number; overlays: number } {
    const snapshot = structuredClone(saved);
    const [records, overlays] = [snapshot.records.filter(isUpper), snapshot.overlays.filter(isUpper)];
    this.resolved.clear();
    for (const record of records) {
      this.rememberSections(record);
      this.records.set(recordKey(record.name, record.tier, record), { record });
    }
    for (const overlay of overlays) this.overlays.set(keyOfOverlay(overlay), overlay);
    for (const entry of snapshot.archive ?? []) this.archive.set(keyOfArchived(entry), entry);
    return { records: records.length, overlays: overlays.length };
  }

  /** Takes a leaver's overlays out of use. What the archive holds of a skill already stays as it is. */
  archivePersonalOverlays(
    leaver: LayerOwner,
    at: string,
    notes: Pick<ArchivedOverlay, "reason" | "successor"> = {},
  ): ArchivedOverlay[] {
    const leaving = this.personalOverlaysOf(leaver).map(([key, { tier, ...overlay }]) => {
      const fresh = { ...overlay, from_tier: tier, archived_at: at, ...notes };
      return { key, entry: this.archive.get(key) ?? fresh };
    });
    this.change("personal", () => {
      for (const { key, entry } of leaving) {
        this.overlays.delete(key);
        this.archive.set(key, entry);
      }
    });
    return structuredClone(leaving.map(({ entry }) => entry));
  }

  /** A leaver's overlays and records. Gives how many there were. */
  erasePersonalLayers(leaver: LayerOwner): number {
    const overlays = this.personalOverlaysOf(leaver);
    const records = [...this.records].filter(([, { record }]) => isPersonalOf(leaver, record));
    this.change("personal", () => {
      for (const [key] of overlays) this.overlays.delete(key);
      for (const [key] of records) this.records.delete(key);
    });
    return overlays.length + records.length;
  }

  listArchivedOverlays(filter: Partial<LayerOwner> & { skill?: string } = {}): ArchivedOverlay[] {
    const members = ["workspace_id", "owner", "skill"] as const;
    const entries = [...this.archive.values()].filter((entry) =>
      members.every((member) => filter[member] === undefined || filter[member] === entry[member]),
    );
    return structuredClone(entries.sort((a, b) => compareText(a.skill, b.skill) || a.owner.localeCompare(b.owner)));
  }

  /** Of the skills that ship, and of those that the brand has a record or an overlay of. Sorted. */
  names(workspace_id: string): string[] {
    const records = [...this.records.values()].map(({ record }) => record);
    const layers = [...records, ...this.overlays.values()];
    const own = layers.filter((layer) => (layer.workspace_id ?? workspace_id) === workspace_id);
    return [...new Set(own.map((layer) => ("skill" in layer ? layer.skill : layer.name)))].sort();
  }

  hasLayersAt(tier: SkillTier, workspace_id: string): boolean {
    const isThere = (layer: SkillRecord | SkillOverlay): boolean =>
      layer.tier === tier && (layer.workspace_id ?? workspace_id) === workspace_id;
    return this.overlays.values().some(isThere) || this.records.values().some(({ record }) => isThere(record));
  }

  /** Of the actor's nearest record that has any: one layer's own text, not the composed skill. */
  listSections(name: string, actor: SkillActor): SkillSection[] {
    const nearest = this.nearestFirst(name, actor).find(({ record }) => record.sections.length > 0);
    return structuredClone(nearest?.record.sections ?? []);
  }

  frontmatterOf(name: string, actor: SkillActor): SkillFrontmatter | undefined {
    return structuredClone(this.nearestFirst(name, actor).find(({ frontmatter }) => frontmatter)?.frontmatter);
  }

  /** Looks through the records of all brands, so it is for rules about a section and not for showing. */
  sectionHeading(name: string, section_id: string): string | undefined {
    const remembered = this.sidecar.read(name)?.sections.filter(({ heading }) => !isConcealed(heading)) ?? [];
    const sections = [...this.recordsOf(name).flatMap((record) => record.sections), ...remembered];
    return sections.find(({ id }) => id === section_id)?.heading;
  }

  private find(name: string, tier: SkillTier, scope: SkillScope): Stored | undefined {
    return (
      this.records.get(recordKey(name, tier, scope)) ??
      this.records.get(recordKey(name, tier, { ...scope, workspace_id: undefined }))
    );
  }

  private nearestFirst(name: string, actor: SkillActor): Stored[] {
    return TIER_ORDER.toReversed().flatMap((tier) => this.find(name, tier, scopeOfActor(tier, actor)) ?? []);
  }

  private recordsOf(name: string): SkillRecord[] {
    return [...this.records.values()].map(({ record }) => record).filter((record) => record.name === name);
  }

  private personalOverlaysOf(person: LayerOwner): [string, SkillOverlay][] {
    return [...this.overlays].filter(([, overlay]) => isPersonalOf(person, overlay));
  }

  /** Those of this layer, of the skill's other records tier by tier, and of the sidecar. */
  private knownSections({ name, tier, ...scope }: Pick<SkillRecord, "name" | "tier"> & SkillScope): SidecarEntry[] {
    const own = this.records.get(recordKey(name, tier, scope))?.record.sections ?? [];
    const records = this.recordsOf(name).sort((a, b) => TIER_ORDER.indexOf(a.tier) - TIER_ORDER.indexOf(b.tier));
    const stored = [...own, ...records.flatMap(({ sections }) => sections)];
    return [...stored.map(entryOf), ...(this.sidecar.read(name)?.sections ?? [])];
  }

  private store(stored: Stored): void {
    const { record } = stored;
    this.rememberSections(record);
    this.change(record.tier, () => this.records.set(recordKey(record.name, record.tier, record), stored));
  }

  private rememberSections(record: SkillRecord): void {
    const before = this.sidecar.read(record.name)?.sections ?? [];
    const written = record.sections.map(isContentUpdate(record) ? concealedEntryOf : entryOf);
    const sections = [...new Map([...before, ...written].map((entry) => [entry.id, entry])).values()];
    if (!isDeepStrictEqual(sections, before)) this.sidecar.write({ skill: record.name, sections });
  }

  private change(tier: SkillTier, mutate: () => unknown): void {
    const before = [new Map(this.records), new Map(this.overlays), new Map(this.archive)] as const;
    mutate();
    try {
      if (tier !== "package") this.onChange?.();
    } catch (error) {
      [this.records, this.overlays, this.archive] = before;
      throw error;
    } finally {
      this.resolved.clear();
    }
  }
}

function isPersonalOf({ workspace_id, owner }: LayerOwner, layer: SkillRecord | SkillOverlay): boolean {
  return layer.tier === "personal" && layer.workspace_id === workspace_id && layer.owner === owner;
}
