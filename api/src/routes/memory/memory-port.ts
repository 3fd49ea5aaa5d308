/*
 * Defines the request bodies, the views and the port for layered memory. The schemas check and
 * normalize what a client sends, and `MemoryPort` takes their inferred types, so a changed field
 * reaches both sides at once. Its methods get a `person_id` first, because the port itself checks
 * that person's right to the layer.
 */
import type { JournalRecord, MemoryEntry, MemoryStatus, MemoryTier } from "@plenvaro/knowledge";
import { z } from "zod";

/**
 * A tuple of literals, because `z.enum`, the query check and the error text all draw on it.
 */
export const MEMORY_TIERS = ["company", "department", "position", "role", "personal"] as const;

/** A layer as a request names it. `company` and `personal` need no `scope_id`: they are the caller's. */
export interface LayerName {
  tier: MemoryTier;
  scope_id?: string;
}

/**
 * `scope_id` is required here, so a view names its scope even for the layers where a request may
 * leave it out.
 */
export interface LayerView extends Required<LayerName> {
  summary: string;
  bytes: number;
  max_bytes: number;
  entries: MemoryEntry[];
}

const ScopeId = z.string().trim().min(1).max(200);

const Content = z.object({
  body: z.string().trim(),
  heading: z.string().trim().max(200).optional(),
  kind: z.enum(["rule", "preference", "correction", "fact"]).optional(),
  pinned: z.boolean().optional(),
  priority: z.int().min(0).max(100).optional(),
});

/** In UTC with milliseconds, as times are compared. */
const Time = z.iso
  .datetime({ offset: true })
  .overwrite((time) => (Number.isNaN(Date.parse(time)) ? time : new Date(time).toISOString()));

/**
 * `expires_at` arrives with any offset and is stored as UTC: 09:30 at +08:00 becomes
 * 01:30:00.000Z. In this one form, comparing the texts also compares the times. A text that can't
 * be parsed is left as it is, since `toISOString` would throw on it.
 */
export const NewEntryBody = Content.extend({
  tier: z.enum(MEMORY_TIERS),
  scope_id: ScopeId.optional(),
  expires_at: Time.optional(),
});
/**
 * Null and absent differ: null is passed on as a value, absent leaves the expiry out of the patch.
 * `tier` and `scope_id` aren't part of it, as moving an entry is the work of `promote`.
 */
export const EntryPatchBody = Content.partial().extend({ expires_at: Time.nullable().optional() });
export const RetireBody = z.object({ replacement: z.string().optional() });
export const PromoteBody = z.object({ to_tier: z.enum(MEMORY_TIERS), to_scope_id: ScopeId.optional() });
export const CopyBody = z.object({ from: ScopeId, into: ScopeId });

/** The memory of one brand. It checks the person's right to each layer that a call touches. */
export type MemoryOriginView =
  | { kind: "assistant_message"; href: string; quote?: string }
  | { kind: "matter"; href: string }
  | { kind: "lessons"; approval_item_id?: string; approved_by?: string }
  | { kind: "run" | "none" };

export interface MemoryPort {
  list(person_id: string, layer: LayerName, status?: MemoryStatus | "all"): LayerView;
  search(person_id: string, layer: LayerName, query: string, limit?: number): { entry: MemoryEntry; score: number }[];
  journal(person_id: string, layer: LayerName): JournalRecord[];
  get(person_id: string, id: string): MemoryEntry;
  origin(person_id: string, id: string): Promise<MemoryOriginView>;
  add(person_id: string, entry: z.infer<typeof NewEntryBody>): MemoryEntry;
  edit(person_id: string, id: string, patch: z.infer<typeof EntryPatchBody>): Promise<MemoryEntry>;
  confirm(person_id: string, id: string): Promise<MemoryEntry>;
  remove(person_id: string, id: string): Promise<void>;
  retire(
    person_id: string,
    id: string,
    replacement?: string,
  ): Promise<{ retired: MemoryEntry; replacement?: MemoryEntry }>;
  /**
   * Gives both entries, the one in the new layer and the one it leaves behind as retired.
   */
  promote(person_id: string, id: string, to: LayerName): Promise<{ promoted: MemoryEntry; retired: MemoryEntry }>;
  /** Gives the number of entries copied. */
  copyPosition(person_id: string, from: string, into: string): number;
}
