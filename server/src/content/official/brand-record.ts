import { PART_CHOICES, RowEditSchema, UPDATE_POLICIES } from "@plenvaro/api/routes/content/port";
import type { JsonFileForm } from "@plenvaro/core";
import { OverlayOpSchema, TIER_ORDER } from "@plenvaro/skills";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import type { PersonaRow } from "../../positions/personas/persona-backend.ts";
import { BRAND_RECORD_FILE } from "../files.ts";
import { versionKey } from "../packs.ts";

const text = z.string();
const mapOf = <Value extends z.ZodType>(value: Value) => z.record(text, value).default({});

/** What an application changed about people's own work, as it was before. */
const Undo = z.object({
  /** Without a row there was no override. */
  persona: z.array(
    z.object({
      subject: z.object({ kind: z.enum(["role", "position"]), id: text }),
      row: z.custom<PersonaRow>(isRecord).optional(),
      /** The one that was chosen, where it wasn't the whole. */
      section: text.optional(),
    }),
  ),
  /** The edits of single rows that were given up. */
  item_edits: z.array(z.object({ target: text, edits: z.array(RowEditSchema) })),
  skill_edits: z.array(
    OverlayOpSchema.extend({ tier: z.enum(TIER_ORDER), owner: text, source: z.enum(["layer", "overlay"]) }),
  ),
});

const BatchItem = z.object({
  item_id: text,
  version: text,
  /** Sealed, as everybody may see them. */
  parts: text,
  /** Sealed, with the personal layer of whoever applied the item. */
  own_parts: text,
  undo: Undo,
});

const Record = z.object({
  policies: mapOf(z.enum(UPDATE_POLICIES).catch("ask")),
  cards: mapOf(z.array(z.object({ card_id: text }))),
  /** Oldest first. */
  batches: z.array(z.object({ at: text, by: text, items: z.array(BatchItem) })).default([]),
  /** By "<item id>@<version>#<part key>". */
  choices: mapOf(z.enum(PART_CHOICES)),
  item_edits: mapOf(z.array(RowEditSchema)),
  knowledge_ids: mapOf(z.array(text)),
  /** By item id: the positions that its applied version named. */
  audiences: mapOf(z.array(text)),
  /** As "<item id>@<version>". The store remembers only an item's last one, and doesn't move with the brand. */
  rolled_back: z.array(text).default([]),
  skipped_week: mapOf(text),
  /** Of the manifest whose updates were set aside. */
  skipped_serial: mapOf(z.number()),
});

export type UndoRecord = z.infer<typeof Undo>;
export type BrandRecord = z.infer<typeof Record>;
export type RecordedApplication = z.infer<typeof BatchItem> & { by: string };

const FORM: JsonFileForm<BrandRecord> = { initial: Record.parse({}), parse: (json) => Record.parse(json) };

export function readRecord(brand: Brand): Readonly<BrandRecord> {
  return brand.openJsonFile(BRAND_RECORD_FILE, FORM).read();
}

/** `change` gets a copy. */
export function changeRecord(brand: Brand, change: (record: BrandRecord) => unknown): void {
  const record = structuredClone(readRecord(brand));
  change(record);
  brand.openJsonFile(BRAND_RECORD_FILE, FORM).write(record);
}

/** The newest one. */
export function applicationOf(record: BrandRecord, item_id: string, version: string): RecordedApplication | undefined {
  const all = record.batches.flatMap(({ by, items }) => items.map((item) => ({ ...item, by })));
  return all.findLast((item) => item.item_id === item_id && item.version === version);
}

/** Before the change that it notes, so that a crash between the two loses nothing of a person's. */
export function persistUndo(
  brand: Brand,
  item: { id: string; version: string },
  note: (undo: UndoRecord) => unknown,
): void {
  changeRecord(brand, (record) => {
    const application = applicationOf(record, item.id, item.version);
    if (application) note(application.undo);
  });
}

export function choiceKey(item: { id: string; version: string }, part_key: string): string {
  return `${versionKey(item)}#${part_key}`;
}
