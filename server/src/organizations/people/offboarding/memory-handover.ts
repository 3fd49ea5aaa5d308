/*
 * Splits a leaver's memory entries into those to migrate and those to erase, and lets a card
 * decide on the first group. `begin` erases, proposes the card and writes a pending row with the
 * succession and the entry ids. `onDecided` finds that row by the card's id, migrates or erases,
 * and settles it. The row is the only link between the two, so a decision can also come after a
 * restart.
 */
import type { OffboardRequest } from "@plenvaro/api";
import type { Acting } from "../../org-context.ts";
import { ownersCard, type DecidedCard } from "../../org-cards.ts";
import type { PeopleContext } from "../people-context.ts";
import type { Succession } from "../people-slots.ts";
import { OFFBOARDING_CARD } from "./offboarding-card.ts";

/** What is about work goes to the successor once a person has approved it. Everything else is erased at once. */
export interface MemoryHandover {
  /** Gives the counts of the step, or nothing while there is no personal memory. */
  begin(by: Acting, succession: Succession, choice: OffboardRequest["memory"]): Promise<MemoryCounts | undefined>;
  /**
   * Ignores a card that has no pending row, so it can be called with decided cards of other kinds.
   */
  onDecided(card: DecidedCard): Promise<void>;
}

type MemoryCounts = Record<"to_migrate" | "erased", number>;

interface Migration {
  succession: Succession;
  ids: string[];
}

export function createMemoryHandover({ brand, org, store, slots }: PeopleContext): MemoryHandover {
  // The row's id is made from the card's. If asking again gives the same card, the first row
  // stays.
  const insert = store.prepare(
    "INSERT OR IGNORE INTO offboard_pending (id, approval_id, kind, doc, status) VALUES (?, ?, 'memory', ?, 'pending')",
  );
  const waitingFor = store.prepare<{ id: string; doc: string }>(
    "SELECT id, doc FROM offboard_pending WHERE approval_id = ? AND status = 'pending'",
  );
  const settle = store.prepare("UPDATE offboard_pending SET status = ? WHERE id = ?");

  async function ask(by: Acting, migration: Migration): Promise<void> {
    const { person_id, handover_to } = migration.succession;
    const count = migration.ids.length;
    const card = await brand.cards.propose({
      ...ownersCard([{ person: by.person_id, via: "explicit" }]),
      kind: OFFBOARDING_CARD,
      // An offboarding that is completed after a crash asks once.
      dedupe_key: `${OFFBOARDING_CARD}:memory:${person_id}`,
      title: `把 ${org.personName(person_id)} 的 ${count} 条工作记忆迁给 ${org.personName(handover_to)}？`,
      summary: "批了就迁走；不批，这些记忆就擦除。",
      payload: { step: "memory", person_id, handover_to, count },
      proposer: { kind: "system", id: "offboarding" },
      subject: { object: { type: "person", id: person_id } },
    });
    // The card shows just the count; which entries it is about stands only here.
    insert.run(`memory:${card.id}`, card.id, JSON.stringify(migration));
  }

  return {
    async begin(by, succession, choice) {
      if (!slots.memory) return undefined;
      const { work, personal } = await slots.memory.sort(succession);
      // With two work entries and one personal, `migrate_work` gives 2 to migrate and 1 erased;
      // otherwise it is 0 and 3, and no card is proposed.
      const [ids, doomed] = choice === "migrate_work" ? [work, personal] : [[], [...work, ...personal]];
      await slots.memory.erase(succession, doomed);
      if (ids.length > 0) await ask(by, { succession, ids });
      return { to_migrate: ids.length, erased: doomed.length };
    },

    async onDecided(card) {
      const row = waitingFor.get(card.id);
      if (!row || !slots.memory) return;
      const { succession, ids } = JSON.parse(row.doc) as Migration;
      const isRefused = card.state === "rejected";
      await (isRefused ? slots.memory.erase(succession, ids) : slots.memory.migrate(succession, ids));
      // Settled last: if the slot fails, the row stays pending and the decision can be handled
      // again.
      settle.run(isRefused ? "erased" : "migrated", row.id);
    },
  };
}
