import { cutCharacters } from "@plenvaro/contracts/text";
import type { Clock, JsonFile, JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { isSameLayer, type MemoryLayer, type MemoryWriter } from "./memory-item.ts";

export interface JournalRecord extends MemoryLayer {
  at: string;
  kind: "added" | "removed" | "edited";
  entry_id: string;
  /** The start of the entry. */
  text: string;
  by: string;
  written_by: MemoryWriter;
  reason?: string;
}

/** A text of the AI's that a person deleted. */
export interface Tombstone extends MemoryLayer {
  text: string;
  at: string;
}

/** The card on which a promoted entry was agreed to. */
export interface Provenance {
  approval_item_id: string;
  approved_by: string;
}

interface Book {
  /** By entry id, as `usage` is. That one is only kept: the table counts how often an entry is used. */
  provenance: Record<string, unknown>;
  usage: Record<string, unknown>;
  journal: JournalRecord[];
  tombstones: Tombstone[];
}

export interface MemoryLayersFile {
  version: number;
  saved_at?: string;
  /** The layers of skills, which share the file. The book leaves them as they are. */
  layers: Record<string, unknown>;
  book: Book;
}

/** Who changed what in memory, and what must not be learned again. */
export interface MemoryBook {
  record(change: JournalRecord): void;
  tombstone(tombstone: Tombstone): void;
  noteProvenance(entry_id: string, workspace_id: string, provenance: Provenance): void;
  provenanceOf(entry_id: string): Provenance | undefined;
  dropProvenance(entry_id: string): void;
  /** Erases a layer's records and tombstones, which hold the words of its entries. */
  dropLayer(layer: MemoryLayer): void;
  /** Newest first. */
  journalOf(layer: MemoryLayer): JournalRecord[];
  tombstonesOf(layer: MemoryLayer): Tombstone[];
}

const JOURNAL_TEXT_CHARS = 80;
/** The file is rewritten at every change, so each layer keeps only its latest records and tombstones. */
const KEPT_PER_LAYER = 200;

export const MEMORY_LAYERS_FORM: JsonFileForm<MemoryLayersFile> = { initial: parseFile({}), parse: parseFile };

export function createMemoryBook(file: JsonFile<MemoryLayersFile>, clock: Clock): MemoryBook {
  const book = (): Book => file.read().book;
  const save = (changes: Partial<Book>): void =>
    file.write({ ...file.read(), saved_at: clock.now(), book: { ...book(), ...changes } });

  return {
    record(change) {
      save({ journal: appended(book().journal, { ...change, text: cutCharacters(change.text, JOURNAL_TEXT_CHARS) }) });
    },

    tombstone: (tombstone) => save({ tombstones: appended(book().tombstones, tombstone) }),

    noteProvenance: (entry_id, workspace_id, provenance) =>
      save({ provenance: { ...book().provenance, [entry_id]: { ...provenance, workspace_id } } }),

    provenanceOf(entry_id) {
      const noted = book().provenance[entry_id];
      const { approval_item_id, approved_by } = isRecord(noted) ? noted : {};
      if (typeof approval_item_id !== "string" || typeof approved_by !== "string") return undefined;
      return { approval_item_id, approved_by };
    },

    dropProvenance(entry_id) {
      if (!Object.hasOwn(book().provenance, entry_id)) return;
      const { [entry_id]: _dropped, ...provenance } = book().provenance;
      save({ provenance });
    },

    dropLayer(layer) {
      const isOthers = (row: MemoryLayer): boolean => !isSameLayer(row, layer);
      save({ journal: book().journal.filter(isOthers), tombstones: book().tombstones.filter(isOthers) });
    },

    journalOf: (layer) =>
      book()
        .journal.filter((record) => isSameLayer(record, layer))
        .toReversed(),
    tombstonesOf: (layer) => book().tombstones.filter((tombstone) => isSameLayer(tombstone, layer)),
  };
}

function appended<Row extends MemoryLayer>(rows: readonly Row[], row: Row): Row[] {
  const outdated = new Set(rows.filter((other) => isSameLayer(other, row)).slice(0, 1 - KEPT_PER_LAYER));
  return [...rows.filter((other) => !outdated.has(other)), row];
}

function parseFile(json: unknown): MemoryLayersFile {
  const { version = 1, saved_at, layers = { records: [], overlays: [] }, book = {} } = objectOf(json, "the file");
  if (typeof version !== "number") throw new Error("version is not a number");
  const { provenance = {}, usage = {}, journal = [], tombstones = [] } = objectOf(book, "book");
  return {
    version,
    ...(typeof saved_at === "string" && { saved_at }),
    layers: objectOf(layers, "layers"),
    book: {
      provenance: objectOf(provenance, "provenance"),
      usage: objectOf(usage, "usage"),
      journal: rowsOf<JournalRecord>(journal, "journal"),
      tombstones: rowsOf<Tombstone>(tombstones, "tombstones"),
    },
  };
}

function objectOf(value: unknown, name: string): Record<string, unknown> {
  if (!isRecord(value) || Array.isArray(value)) throw new Error(`${name} is not an object`);
  return value;
}

function rowsOf<Row>(value: unknown, name: string): Row[] {
  const isRow = (row: unknown): boolean => isRecord(row) && typeof row.text === "string";
  if (!Array.isArray(value) || !value.every(isRow)) throw new Error(`${name} is not a list of records`);
  return value as Row[];
}
