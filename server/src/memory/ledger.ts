/*
 * Joins the memory book to the brand's event log for every change that the ledger is given. The
 * book is written first, so when that throws, no event tells of a change that the book lacks.
 */
import type { EventActor } from "@plenvaro/contracts";
import type { MemoryBook, MemoryChange, MemoryLedger } from "@plenvaro/knowledge";
import type { Brand } from "../assembly/brand.ts";

const ASSISTANT_SKILL = "my-assistant";

/** Writes each change into the memory book and announces it. The event never holds the entry's text. */
export function createMemoryLedger({ events, clock }: Pick<Brand, "events" | "clock">, book: MemoryBook): MemoryLedger {
  return {
    record(change) {
      const { kind, item, by, written_by } = change;
      const { id: entry_id, workspace_id, tier, scope_id, body: text, reason } = item;
      book.record({ at: clock.now(), kind, entry_id, tier, scope_id, workspace_id, text, by, written_by, reason });

      const isPersonal = tier === "personal";
      const skill = isPersonal ? ASSISTANT_SKILL : item.skill;
      events.append({
        type: `memory.${kind}`,
        actor: actorOf(change),
        subject: { type: "memory", id: entry_id },
        ...(isPersonal && { correlation: { trace_id: `tr_amem_${entry_id}` } }),
        payload: { entry_id, tier, scope_id, ...(skill && { skill }), by, written_by },
      });
    },
  };
}

/**
 * Only a new entry that AI wrote is credited to an agent. Any other change names the person in
 * `by`, even when the text is AI's: `added` by `ai` in a role layer gives `auto-memory`, while
 * another kind of change to it gives the person.
 */
function actorOf({ kind, item, by, written_by }: MemoryChange): EventActor {
  if (kind !== "added" || written_by !== "ai") return { kind: "person", id: by };
  return { kind: "agent", id: item.tier === "personal" ? "assistant" : "auto-memory" };
}
