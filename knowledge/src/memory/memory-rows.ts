/*
 * Translates a memory entry into the flat row that the table stores, and back. On the way in,
 * missing fields get their defaults, booleans become 1 or 0, and no expiry becomes a time far in
 * the future. On the way out, null columns and that far time turn into absent properties again,
 * and unknown values fall back to a default.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";
import {
  defaultPriority,
  type MemoryItem,
  type MemoryKind,
  type MemoryOrigin,
  type MemorySource,
  type MemoryTier,
} from "./memory-item.ts";

/** Sorts after every real time. */
export const MEMORY_NEVER_EXPIRES = "9999-12-31T23:59:59.999Z";

/**
 * Rules are stored as "constraint", the category that the store of subject facts recalls first and
 * never cuts by its cap.
 */
const KIND_CATEGORY: Record<MemoryKind, string> = {
  rule: "constraint",
  preference: "preference",
  correction: "correction",
  fact: "context",
};

/**
 * The reverse lookup works only while no two kinds share a category; otherwise the later one would
 * win.
 */
const CATEGORY_KIND = new Map(Object.entries(KIND_CATEGORY).map(([kind, category]) => [category, kind as MemoryKind]));

/** What is left out gets the default of a new entry. */
export type MemoryItemInput = Pick<MemoryItem, "id" | "workspace_id" | "scope_id" | "body"> &
  Partial<MemoryItem> & {
    /** A migration wrote it, and takes it back before it runs again. */
    migrated?: boolean;
  };

/**
 * The property names are the column names: `put` builds its SQL from the keys of this object.
 */
export interface MemoryRow {
  workspace_id: string;
  subject_type: string;
  subject_id: string;
  key: string;
  value: string;
  category: string;
  expires_at: string;
  written_at: string;
  state: string;
  /**
   * Null on the facts about subjects, which share the table; the queries for entries leave those
   * rows out.
   */
  entry_id: string | null;
  tier: MemoryTier | null;
  heading: string | null;
  source: MemorySource | null;
  reason: string | null;
  by_person: string | null;
  origin_json: string;
  pinned: number;
  priority: number;
  superseded_by: string | null;
  superseded_at: string | null;
  last_used_at: string | null;
  used_count: number;
  updated_at: string | null;
  skill: string | null;
  section_id: string | null;
  migrated: number;
}

/**
 * An input with only the required fields becomes a live "rule" from "ai" in the tier "role", with
 * priority 50, and `now` as both its written and its updated time.
 */
export function rowOf(item: MemoryItemInput, now: string): MemoryRow {
  const { tier = "role", source = "ai", created_at = now } = item;
  return {
    workspace_id: item.workspace_id,
    subject_type: `memory:${tier}`,
    subject_id: item.scope_id,
    key: item.id,
    value: item.body,
    category: KIND_CATEGORY[item.kind ?? "rule"],
    expires_at: item.expires_at ?? MEMORY_NEVER_EXPIRES,
    written_at: created_at,
    state: item.status ?? "live",
    entry_id: item.id,
    tier,
    heading: item.heading ?? null,
    source,
    reason: item.reason ?? null,
    by_person: item.by ?? null,
    origin_json: JSON.stringify(item.origin ?? {}),
    pinned: item.pinned ? 1 : 0,
    priority: item.priority ?? defaultPriority({ source, reason: item.reason }),
    superseded_by: item.superseded_by ?? null,
    superseded_at: item.superseded_at ?? null,
    last_used_at: item.last_used_at ?? null,
    used_count: item.used_count ?? 0,
    updated_at: item.updated_at ?? created_at,
    skill: item.skill ?? null,
    section_id: item.section_id ?? null,
    migrated: item.migrated ? 1 : 0,
  };
}

/**
 * The `migrated` mark isn't carried over, so an item that is read and then put back is stored with
 * 0 and no longer counts as a migration's. Any state but live and pending, "forgotten" included,
 * reads as superseded.
 */
export function itemOf(row: MemoryRow): MemoryItem {
  return {
    id: row.entry_id ?? row.key,
    workspace_id: row.workspace_id,
    tier: row.tier ?? "role",
    scope_id: row.subject_id,
    kind: CATEGORY_KIND.get(row.category) ?? "rule",
    body: row.value,
    ...(row.heading !== null && { heading: row.heading }),
    source: row.source ?? "ai",
    ...(row.reason !== null && { reason: row.reason }),
    ...(row.by_person !== null && { by: row.by_person }),
    origin: originOf(row.origin_json),
    pinned: row.pinned === 1,
    priority: row.priority,
    status: row.state === "live" || row.state === "pending" ? row.state : "superseded",
    ...(row.superseded_by !== null && { superseded_by: row.superseded_by }),
    ...(row.superseded_at !== null && { superseded_at: row.superseded_at }),
    ...(row.last_used_at !== null && { last_used_at: row.last_used_at }),
    used_count: row.used_count,
    ...(row.expires_at !== MEMORY_NEVER_EXPIRES && { expires_at: row.expires_at }),
    created_at: row.written_at,
    updated_at: row.updated_at ?? row.written_at,
    ...(row.skill !== null && { skill: row.skill }),
    ...(row.section_id !== null && { section_id: row.section_id }),
  };
}

/**
 * Text that doesn't parse, or that holds something other than a record, gives an empty origin, so
 * one bad column can't make the entry unreadable.
 */
function originOf(json: string): MemoryOrigin {
  try {
    const origin: unknown = JSON.parse(json);
    return isRecord(origin) ? origin : {};
  } catch {
    // The entry is worth more than the note of where it came from.
    return {};
  }
}
