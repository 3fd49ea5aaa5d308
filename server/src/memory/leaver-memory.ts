import type { MemoryBook, MemorySubject, SqliteMemoryStore } from "@plenvaro/knowledge";
import type { PeopleSlots } from "../organizations/people/people-slots.ts";

export type LeaverMemory = NonNullable<PeopleSlots["memory"]>;

const FACT_PREFIX = "fact:";

/**
 * What a brand remembers of a person who leaves it. The facts about their work may go to the successor; their personal
 * layer never does. No text passes through here, and none stays behind in the memory book.
 */
export function createLeaverMemory(store: SqliteMemoryStore, book: MemoryBook): LeaverMemory {
  const person = (id: string): MemorySubject => ({ type: "person", id });

  return {
    async sort({ workspace_id, person_id }) {
      const status = ["live", "pending", "superseded"] as const;
      const entries = store.table.list(workspace_id, { tier: "personal", scope_id: person_id, status });
      const facts = store.workRows(person(person_id), { workspace_id });
      return { work: facts.map((row) => FACT_PREFIX + row), personal: entries.map(({ id }) => id) };
    },

    async migrate({ workspace_id, person_id, handover_to }) {
      store.migrateSubject(person(person_id), person(handover_to), { workspace_id });
    },

    async erase({ workspace_id, person_id }, ids) {
      // The facts are kept or erased together.
      if (ids.some((id) => id.startsWith(FACT_PREFIX))) store.eraseSubject(person(person_id), { workspace_id });
      for (const id of ids) store.table.remove(workspace_id, id);
      book.dropLayer({ workspace_id, tier: "personal", scope_id: person_id });
    },
  };
}
