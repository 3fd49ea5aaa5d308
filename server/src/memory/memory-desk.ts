/*
 * Carries out what a named person asks of one brand's memory. A request that names a layer passes
 * `access.readable` or `access.writable`; one that names an entry loads it through
 * `readableEntry`, and changes to it go through `editorOf` as well. These gates throw, so they
 * have to run before the call into `entries`, which gets the layer or the editor that they return.
 */
import { ApiError, type MemoryPort } from "@plenvaro/api";
import {
  MEMORY_LAYER_MAX_BYTES,
  type MemoryBook,
  type MemoryEntry,
  type MemoryTier,
  type TableMemory,
} from "@plenvaro/knowledge";
import type { MemoryAccess } from "./access.ts";
import { originOf, type SaidInChat } from "./origin.ts";
import { headingFor, isStaleContradictoryHeading } from "./stale-heading.ts";

const TIER_LABELS: Record<MemoryTier, string> = {
  package: "出厂",
  company: "品牌",
  department: "部门",
  position: "岗位",
  role: "职责",
  personal: "个人",
};

interface MemoryDeskDeps {
  workspace_id: string;
  entries: TableMemory;
  book: MemoryBook;
  access: MemoryAccess;
  saidInChat: SaidInChat;
}

/** What a person does on the memory page, each step behind the gate of the layer that it touches. */
export function createMemoryDesk({ workspace_id, entries, book, access, saidInChat }: MemoryDeskDeps): MemoryPort {
  function readableEntry(person_id: string, id: string): MemoryEntry {
    const entry = entries.get(workspace_id, id);
    // Not even that it exists is a colleague's business.
    const isColleagues = entry?.tier === "personal" && entry.scope_id !== person_id;
    if (!entry || isColleagues) throw new ApiError("not_found", "没有这条记忆");
    // An entry has a tier and a scope, so it can stand for its layer's name. The call is made for
    // its refusal; its result isn't needed.
    access.readable(person_id, entry);
    return entry;
  }

  /** Who changes an entry, once it is certain that they may. */
  function editorOf(person_id: string, id: string): { workspace_id: string; by: string } {
    access.writable(person_id, readableEntry(person_id, id));
    return { workspace_id, by: person_id };
  }

  return {
    // `status` narrows only the entries. The summary and the byte count are asked for the layer
    // without it.
    list(person_id, name, status) {
      const layer = access.readable(person_id, name);
      return {
        tier: layer.tier,
        scope_id: layer.scope_id,
        summary: entries.summary(layer, TIER_LABELS[layer.tier]),
        bytes: entries.bytesOf(layer),
        max_bytes: MEMORY_LAYER_MAX_BYTES,
        entries: entries.at(layer, status),
      };
    },

    search: (person_id, name, query, limit) => entries.search(access.readable(person_id, name), query, limit),

    journal: (person_id, name) => book.journalOf(access.readable(person_id, name)),

    get: readableEntry,

    origin: async (person_id, id) => originOf({ book, saidInChat }, person_id, readableEntry(person_id, id)),

    add(person_id, { tier, scope_id, ...content }) {
      const layer = access.writable(person_id, { tier, scope_id });
      // The fixed fields follow the spread, so that no content can claim another source, reason or
      // author.
      return entries.add(layer, { ...content, source: "human", reason: "manual", by: person_id });
    },

    edit(person_id, id, patch) {
      const editor = editorOf(person_id, id);
      const { heading } = readableEntry(person_id, id);
      const { body } = patch;
      // A run reads the old heading over the new words, unless the patch brings one of its own.
      const isStale = heading !== undefined && body !== undefined && isStaleContradictoryHeading(heading, body);
      // With a body that fits the old heading, `isStale` is false and spreads nothing. The patch
      // comes last, so its own heading replaces the derived one.
      return entries.edit(id, { ...(isStale && { heading: headingFor(body) }), ...patch }, editor);
    },

    confirm: (person_id, id) => entries.confirm(id, editorOf(person_id, id)),

    remove: (person_id, id) => entries.remove(id, editorOf(person_id, id)),

    // A department rule with lessons may still be retired, just not with a replacement. One of
    // blanks alone counts as none here: it trims to an empty string and passes the check.
    retire(person_id, id, replacement) {
      const editor = editorOf(person_id, id);
      const { tier, from } = readableEntry(person_id, id);
      // Runs read such a rule only in its skill, where a replacement would never arrive.
      if (replacement?.trim() && tier === "department" && from.lessons?.length) {
        throw new ApiError("conflict", "这是推广进技能的规矩：要换说法，请直接改这一条");
      }
      return entries.retire(id, { ...editor, replacement });
    },

    // This takes two rights: to change the entry where it stands, and to write into the layer it
    // goes to. Someone who isn't an owner is therefore refused when the target is the company or a
    // department.
    promote(person_id, id, name) {
      const editor = editorOf(person_id, id);
      const { tier: to_tier, scope_id: to_scope_id } = access.writable(person_id, name);
      return entries.promoteTo(id, { ...editor, to_tier, to_scope_id });
    },

    // The source need only be readable, but the target must be writable. A source that the chart
    // doesn't know is named by its id.
    copyPosition(person_id, from, into) {
      access.readable(person_id, { tier: "position", scope_id: from });
      access.writable(person_id, { tier: "position", scope_id: into });
      return entries.copyPosition({ workspace_id, from, into, from_name: access.position(from)?.name ?? from });
    },
  };
}
