/*
 * Wires the memory table, book, settings, entries and auto memory onto one store and one clock for
 * the tests. JSON files are replaced by values in memory, and ledger records become plain strings
 * a test can compare.
 */
import { type JsonFile, openStore } from "@plenvaro/core";
import {
  createAutoMemory,
  createAutoMemorySettings,
  createMemoryBook,
  createTableMemory,
  type LinkedSkills,
  MEMORY_LAYERS_FORM,
  type MemoryDistiller,
  type MemoryLayer,
  MemoryTable,
} from "../src/index.ts";
import { KNOWLEDGE_MIGRATIONS } from "../src/migrations.ts";

export const ROLE: MemoryLayer = { workspace_id: "ws", tier: "role", scope_id: "support" };
export const EDITOR = { workspace_id: "ws", by: "ann" };

export function memoryKit({ linked, distill }: { linked?: LinkedSkills; distill?: MemoryDistiller } = {}) {
  const clock = { at: "2026-03-02T02:00:00.000Z", now: (): string => clock.at };
  const store = openStore("knowledge.sqlite", KNOWLEDGE_MIGRATIONS);
  const table = new MemoryTable(store, clock);
  const book = createMemoryBook(unsaved(MEMORY_LAYERS_FORM.initial), clock);
  const settings = createAutoMemorySettings(unsaved({}));
  const changes: string[] = [];
  let ids = 0;
  const entries = createTableMemory({
    table,
    book,
    linked,
    clock,
    ledger: { record: ({ kind, item }) => changes.push(`${kind} ${item.body}`) },
    defaultSkill: "memory",
    // One counter serves all layers, so generated ids depend on how many were made before, in
    // whichever layer.
    nextId: () => String((ids += 1)),
  });
  const auto = createAutoMemory({ entries, book, settings, clock, distill });
  const bodies = (layer = ROLE): string[] => entries.inForce(layer).map(({ body }) => body);
  return { clock, store, table, book, settings, entries, auto, changes, bodies };
}

/**
 * read hands out the stored value itself, not a copy. Changing it in place would also change the
 * initial value passed in, and with it what a later kit starts from, so updates must go through
 * write.
 */
function unsaved<Value>(initial: Value): JsonFile<Value> {
  let current = initial;
  return { read: () => current, write: (value) => void (current = value) };
}
