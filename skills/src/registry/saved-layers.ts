import { z } from "zod";
import { type ArchivedOverlay, type SkillOverlay, type SkillRecord, TIER_ORDER } from "./layers.ts";
import type { MemorySkillRegistry } from "./skill-registry.ts";

/** Where the layers above the package tier, and the archive, are kept between starts. */
export interface LayerStorage {
  read(): Record<string, unknown>;
  write(layers: Record<string, unknown>): void;
}

const text = z.string();
const tier = z.enum(TIER_ORDER);

export const OverlayOpSchema = z.object({
  op: z.enum(["append", "replace", "remove"]),
  section_id: text,
  body: text.optional(),
  heading: text.optional(),
  origin: text.optional(),
});

const overlayMembers = {
  skill: text,
  owner: text,
  workspace_id: text,
  ops: z.array(OverlayOpSchema.loose()),
  base_version: text,
  version: z.number(),
};

const RecordRow: z.ZodType<SkillRecord> = z.looseObject({
  name: text,
  tier,
  version: text,
  evals: z.array(text),
  sections: z.array(z.looseObject({ id: text, heading: text, body: text })),
});
const OverlayRow: z.ZodType<SkillOverlay> = z.looseObject({ ...overlayMembers, tier });
const ArchiveRow: z.ZodType<ArchivedOverlay> = z.looseObject({ ...overlayMembers, from_tier: tier, archived_at: text });

/**
 * Loads the registry from the storage, and saves every later change there. A row that can't be read takes no effect,
 * but is written back as it was. Gives the number of such rows.
 */
export function keepLayersIn(storage: LayerStorage, registry: MemorySkillRegistry): { unreadable: number } {
  const saved = storage.read();
  const records = sortRows(saved.records, RecordRow);
  const overlays = sortRows(saved.overlays, OverlayRow);
  const archive = sortRows(saved.archive, ArchiveRow);
  registry.importUpperLayers({ records: records.sound, overlays: overlays.sound, archive: archive.sound });

  registry.onChange = () => {
    const layers = registry.exportUpperLayers();
    storage.write({
      records: [...layers.records, ...records.unreadable],
      overlays: [...layers.overlays, ...overlays.unreadable],
      archive: [...registry.listArchivedOverlays(), ...archive.unreadable],
    });
  };
  return { unreadable: records.unreadable.length + overlays.unreadable.length + archive.unreadable.length };
}

function sortRows<Row>(rows: unknown, schema: z.ZodType<Row>): { sound: Row[]; unreadable: unknown[] } {
  const sorted = { sound: [] as Row[], unreadable: [] as unknown[] };
  for (const row of [rows ?? []].flat()) {
    const parsed = schema.safeParse(row);
    if (parsed.success) sorted.sound.push(parsed.data);
    else sorted.unreadable.push(row);
  }
  return sorted;
}
