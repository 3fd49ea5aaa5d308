/*
 * Carries out the changes to single memory entries, keeping the table, the ledger, the book and
 * the linked skill entries in step. Every new entry passes through `insert`, which checks the
 * layer's room. `replace`, `promoteTo` and a `retire` with new text all go through `succeed`,
 * which writes the successor and supersedes the old entry in one transaction. The ledger is
 * written after the table, so it tells of changes that took place.
 */
import { KnowledgeError } from "../knowledge-error.ts";
import { assertRoom, entryId, putWithinLimit } from "./layer-writes.ts";
import {
  asEntry,
  isSameLayer,
  type MemoryEntry,
  type MemoryItem,
  type MemoryLayer,
  type MemoryTier,
  writerOf,
} from "./memory-item.ts";
import type { TableMemoryDeps } from "./table-memory.ts";

export type NewEntry = Pick<MemoryItem, "body" | "source"> & { by: string } & Partial<
    Pick<MemoryItem, "heading" | "kind" | "reason" | "origin" | "pinned" | "priority" | "status" | "expires_at">
  >;

/**
 * A field that is left out stays as it is.
 */
export interface EntryPatch extends Partial<Pick<MemoryItem, "body" | "heading" | "kind" | "pinned" | "priority">> {
  /** Null: never. */
  expires_at?: string | null;
}

/** The person who changes an entry, and in which brand. */
export interface Editor {
  workspace_id: string;
  by: string;
}

/** Each of these is recorded in the ledger. */
export interface EntryChanges {
  add(layer: MemoryLayer, entry: NewEntry): MemoryEntry;
  /** Writes an entry into the layer of another, which it supersedes. */
  replace(workspace_id: string, id: string, entry: NewEntry): Promise<MemoryEntry>;
  edit(id: string, patch: EntryPatch, editor: Editor): Promise<MemoryEntry>;
  /** Makes a pending entry live, in place of the one that it was to replace. */
  confirm(id: string, editor: Editor): Promise<MemoryEntry>;
  remove(id: string, editor: Editor): Promise<void>;
  retire(
    id: string,
    options: Editor & { replacement?: string },
  ): Promise<{ retired: MemoryEntry; replacement?: MemoryEntry }>;
  promoteTo(
    id: string,
    options: Editor & { to_tier: MemoryTier; to_scope_id: string },
  ): Promise<{ promoted: MemoryEntry; retired: MemoryEntry }>;
}

export function createEntryChanges(deps: TableMemoryDeps): EntryChanges {
  const { table, book, ledger, linked, defaultSkill, nextId, clock } = deps;

  // The common guard before a change. A pending entry passes; a missing one gives not_found and a
  // superseded one conflict.
  function unretired(workspace_id: string, id: string): MemoryItem {
    const item = found(table.get(workspace_id, id));
    if (item.status === "superseded") throw new KnowledgeError("conflict", "这条已经作废了");
    return item;
  }

  // `old` lends its skill to the new id. Its bytes count as freed only when it lies in the same
  // layer, since moving an entry elsewhere makes no room there.
  function insert({ workspace_id, tier, scope_id }: MemoryLayer, entry: NewEntry, old?: MemoryItem): MemoryItem {
    // Picks out the three fields because callers may pass a whole entry as the layer. Spread as it
    // is into the new item, that would overwrite the new body with the old one.
    const layer = { workspace_id, tier, scope_id };
    const id = tier === "personal" ? `amem_${nextId()}` : entryId("m", layer, old?.skill ?? defaultSkill, nextId());
    return putWithinLimit(table, { ...entry, ...layer, id }, old && isSameLayer(old, layer) ? old : undefined);
  }

  const supersede = ({ workspace_id, id }: MemoryItem, by_id?: string): MemoryItem =>
    found(table.supersede(workspace_id, id, { by_id }));

  const recordAdded = (item: MemoryItem, by: string): void =>
    ledger.record({ kind: "added", item, by, written_by: writerOf(item.source) });

  // Recorded as removed by a person, whoever wrote the entry. Entries that carry a skill are
  // dropped from the linked store first.
  async function recordRetired(item: MemoryItem, by: string): Promise<void> {
    if (item.skill !== undefined) await linked?.drop(item);
    ledger.record({ kind: "removed", item, by, written_by: "person" });
  }

  async function succeed(
    old: MemoryItem,
    layer: MemoryLayer,
    entry: NewEntry,
  ): Promise<[successor: MemoryEntry, retired: MemoryEntry]> {
    // The insert has to come first. It supplies the id for `supersede`, and its room check
    // subtracts the old body from a sum that must still contain it. The transaction keeps a
    // failure from leaving both entries live or neither.
    const [successor, retired] = table.transaction(() => {
      const item = insert(layer, entry, old);
      return [item, supersede(old, item.id)] as const;
    });
    recordAdded(successor, entry.by);
    await recordRetired(retired, entry.by);
    return [asEntry(successor), asEntry(retired)];
  }

  return {
    add(layer, entry) {
      const item = insert(layer, entry);
      recordAdded(item, entry.by);
      return asEntry(item);
    },

    async replace(workspace_id, id, entry) {
      const old = unretired(workspace_id, id);
      // The pin is taken from the old entry, whatever the new one asks for.
      const [successor] = await succeed(old, old, { ...entry, pinned: old.pinned });
      return successor;
    },

    // `expires_at` is split off because it has its own setter: undefined leaves the expiry alone,
    // null removes it.
    async edit(id, { expires_at, ...patch }, { workspace_id, by }) {
      const old = unretired(workspace_id, id);
      const { body = old.body } = patch;
      // An unchanged body skips the check, so a new heading or pin needs no room.
      if (body !== old.body) assertRoom(table, old, body, old);
      const item = table.transaction(() => {
        if (expires_at !== undefined) table.setExpiry(workspace_id, id, expires_at);
        // Reworded by a person, it is theirs: the AI can no longer replace it unasked.
        return found(table.update(workspace_id, id, { ...patch, by, ...(body !== old.body && { source: "human" }) }));
      });
      if (item.skill !== undefined) await linked?.setBody(item, item.body, item.heading);
      ledger.record({ kind: "edited", item, by, written_by: "person" });
      return asEntry(item);
    },

    async confirm(id, { workspace_id, by }) {
      const waiting = unretired(workspace_id, id);
      // Confirming twice does no harm: the second call writes nothing and adds no record.
      if (waiting.status === "live") return asEntry(waiting);
      // The entry to be replaced may by now be missing, superseded or in another layer. The
      // pending one then goes live and nothing is retired.
      const old = waiting.origin.replaces === undefined ? undefined : table.get(workspace_id, waiting.origin.replaces);
      const isReplaced = old?.status === "live" && isSameLayer(old, waiting);
      const [item, retired] = table.transaction(
        () => [found(table.setStatus(workspace_id, id, "live")), isReplaced ? supersede(old, id) : undefined] as const,
      );
      ledger.record({ kind: "edited", item, by, written_by: "person" });
      if (retired) await recordRetired(retired, by);
      return asEntry(item);
    },

    async remove(id, { workspace_id, by }) {
      // Read without the guard, because a superseded entry may be removed too. For such an entry
      // the tombstone and the linked drop are skipped.
      const item = found(table.get(workspace_id, id));
      const { tier, scope_id, body: text } = item;
      if (item.status !== "superseded") {
        if (item.source === "ai") book.tombstone({ workspace_id, tier, scope_id, text, at: clock.now() });
        if (item.skill !== undefined) await linked?.drop(item);
      }
      table.remove(workspace_id, id);
      book.dropProvenance(id);
      ledger.record({ kind: "removed", item, by, written_by: "person" });
    },

    async retire(id, { workspace_id, by, replacement: text = "" }) {
      const old = unretired(workspace_id, id);
      const body = text.trim();
      // Without a replacement, or with a blank one, the entry is retired with no successor.
      if (body === "") {
        const retired = supersede(old);
        await recordRetired(retired, by);
        return { retired: asEntry(retired) };
      }
      const { kind, priority, pinned } = old;
      // The new text counts as a person's, and takes over kind, priority and pin from the old
      // entry.
      const entry: NewEntry = { body, source: "human", reason: "manual", by, kind, priority, pinned };
      const [replacement, retired] = await succeed(old, old, entry);
      return { retired, replacement };
    },

    async promoteTo(id, { workspace_id, by, to_tier: tier, to_scope_id: scope_id }) {
      const old = unretired(workspace_id, id);
      const { body, heading, source, reason, kind, priority, expires_at } = old;
      // Keeps the earlier origin and adds the entry it was promoted from. After a second promotion
      // `from_entry` names the nearest one.
      const origin = { ...old.origin, from_entry: id };
      const entry = { body, heading, source, reason, kind, priority, expires_at, by, origin };
      // In a different layer the whole body must fit, as the old entry frees nothing there.
      const [promoted, retired] = await succeed(old, { workspace_id, tier, scope_id }, entry);
      return { promoted, retired };
    },
  };
}

/**
 * Turns a missing row into not_found. Thrown inside a transaction, it also undoes the writes
 * before it.
 */
function found(item: MemoryItem | undefined): MemoryItem {
  if (!item) throw new KnowledgeError("not_found", "没有这条记忆");
  return item;
}
