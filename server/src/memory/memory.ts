/*
 * Builds one brand's memory and hands the same entries, book and settings to the desk, the runs,
 * the assistant and offboarding, so that they all work on one state. The order follows the needs:
 * the ledger takes the book, the layers take the ledger, and the automatic memory takes the
 * finished entries. The `linkedSkills` and `distiller` slots are asked once, during the building,
 * so they must be filled by then; the other two are looked up at each use.
 */
import { randomBytes } from "node:crypto";
import type { MemoryPort } from "@plenvaro/api";
import {
  AUTO_MEMORY_SETTINGS_FORM,
  type AutoMemorySettings,
  createAutoMemory,
  createAutoMemorySettings,
  createMemoryBook,
  createTableMemory,
  MEMORY_LAYERS_FORM,
  type PromotedRule,
  type MemoryProvenance,
  SqliteMemoryStore,
  type TableMemory,
} from "@plenvaro/knowledge";
import type { Brand } from "../assembly/brand.ts";
import { KNOWLEDGE_FILE } from "../knowledge/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { createMemoryAccess } from "./access.ts";
import type { MemorySlots } from "./feature.ts";
import { AUTO_MEMORY_FILE, MEMORY_LAYERS_FILE } from "./files.ts";
import { createLeaverMemory, type LeaverMemory } from "./leaver-memory.ts";
import { createMemoryLedger } from "./ledger.ts";
import { createMemoryDesk } from "./memory-desk.ts";
import type { SaidInChat } from "./origin.ts";
import { createPersonalMemory, type PersonalMemory } from "./personal-memory.ts";
import { createRunMemory, type RunMemory } from "./run-memory.ts";

/** One brand's memory. The files are the server's, and every call into them names this brand. */
export interface Memory {
  /** For the routes. */
  desk: MemoryPort;
  settings: AutoMemorySettings;
  /** For the runs of positions. */
  runs: RunMemory;
  /** For the assistant. */
  personal: PersonalMemory;
  /** For offboarding. */
  leavers: LeaverMemory;
  /** Files a rule that was promoted from lessons. Throws `MemoryLayerBudgetError` when its layer is full. */
  recordPromoted(rule: PromotedRule, provenance: MemoryProvenance): void;
  /** Gives a fork the memory of the packaged position that it came from. */
  copyTemplateMemory(move: { from: string; to: string }): number;
}

const DEFAULT_SKILL = "memory";

export function createMemory(brand: Brand, slots: MemorySlots): Memory {
  const { server, clock } = brand;
  const store = new SqliteMemoryStore(server.openStore(KNOWLEDGE_FILE), { clock, workspace_id: brand.id });
  const { table } = store;
  const book = createMemoryBook(server.openJsonFile(MEMORY_LAYERS_FILE, MEMORY_LAYERS_FORM), clock);
  const settings = createAutoMemorySettings(server.openJsonFile(AUTO_MEMORY_FILE, AUTO_MEMORY_SETTINGS_FORM));
  const layers = createTableMemory({
    table,
    book,
    ledger: createMemoryLedger(brand, book),
    linked: slots.linkedSkills?.(brand),
    defaultSkill: DEFAULT_SKILL,
    // Eight random bytes give an id of 16 hex digits, with no counter to keep.
    nextId: () => randomBytes(8).toString("hex"),
    clock,
  });
  // The layers with one method replaced, so that a copy is announced. Whatever is built below
  // should get `entries` and not `layers`, or its copies would leave no event.
  const entries: TableMemory = {
    ...layers,
    copyPosition(copy) {
      const copied = layers.copyPosition(copy);
      const payload = { tier: "position", scope_id: copy.into, from: copy.from, copied };
      // One event stands for the whole copy and carries the count. A copy that moved nothing, with
      // `copied` at 0, isn't announced.
      if (copied > 0) brand.events.append({ type: "memory.copied", actor: { kind: "system", id: "memory" }, payload });
      return copied;
    },
  };
  const ruleSentences = async () => slots.ruleSentences?.(brand);
  const auto = createAutoMemory({ entries, book, settings, clock, distill: slots.distiller?.(brand) });
  // When the slot is empty, the optional chain skips both calls and the answer is undefined.
  // `originOf` takes that as a chat which isn't this person's, and refuses to show the origin.
  const saidInChat: SaidInChat = async (person_id, place) => slots.saidInChat?.(brand)(person_id, place);
  const access = createMemoryAccess(brand, server.shared(organizations).chartOf(brand.id));

  return {
    desk: createMemoryDesk({ workspace_id: brand.id, entries, book, access, saidInChat }),
    settings,
    runs: createRunMemory({ brand, table, entries, auto, access, settings, ruleSentences }),
    personal: createPersonalMemory({ brand, entries, auto, settings }),
    leavers: createLeaverMemory(store, book),
    // The entry is filed first, because the provenance is stored under its id. If filing throws,
    // no provenance is noted.
    recordPromoted: (rule, provenance) => book.noteProvenance(entries.recordPromoted(rule).id, brand.id, provenance),
    copyTemplateMemory: ({ from, to: into }) =>
      entries.copyPosition({ workspace_id: brand.id, from, into, from_name: access.position(into)?.name ?? from }),
  };
}
