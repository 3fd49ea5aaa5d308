export type MemoryTier = "package" | "company" | "department" | "position" | "role" | "personal";

/** "pending" waits for a person to confirm it, and enters no prompt until then. */
export type MemoryStatus = "live" | "pending" | "superseded";

/** "review": promoted from lessons that a person reviewed. */
export type MemorySource = "ai" | "human" | "review";

export type MemoryKind = "rule" | "preference" | "correction" | "fact";

export type MemoryWriter = "ai" | "person";

/** The entries of one owner (a role, a position, a person, the brand) in one tier of one brand. */
export interface MemoryLayer {
  workspace_id: string;
  tier: MemoryTier;
  /** Empty when no owner is named. */
  scope_id: string;
}

export interface MemoryOrigin {
  /** Of the assistant's chat. */
  session_id?: string;
  message_id?: string;
  matter_id?: string;
  run_id?: string;
  lessons?: string[];
  /** The entry that it was promoted from. */
  from_entry?: string;
  /** The entry whose place a pending one takes when it is confirmed. */
  replaces?: string;
}

/** An entry as the table holds it. */
export interface MemoryItem extends MemoryLayer {
  id: string;
  kind: MemoryKind;
  body: string;
  heading?: string;
  source: MemorySource;
  reason?: string;
  /** The person who wrote it or changed it last, or in whose turn the AI did. */
  by?: string;
  origin: MemoryOrigin;
  pinned: boolean;
  priority: number;
  status: MemoryStatus;
  superseded_by?: string;
  superseded_at?: string;
  last_used_at?: string;
  used_count: number;
  expires_at?: string;
  created_at: string;
  updated_at: string;
  /** The skill section that it mirrors. */
  skill?: string;
  section_id?: string;
}

/** An entry as people and the pick rules see it. */
export interface MemoryEntry extends Omit<MemoryItem, "workspace_id" | "origin" | "created_at"> {
  added_at: string;
  written_by: MemoryWriter;
  origin: "learned" | "written";
  from: MemoryOrigin;
}

export function asEntry({ workspace_id: _brand, origin, created_at, ...item }: MemoryItem): MemoryEntry {
  return {
    ...item,
    added_at: created_at,
    written_by: writerOf(item.source),
    origin: item.source === "human" ? "written" : "learned",
    from: origin,
  };
}

/** A reviewed rule has a person's word behind it. */
export function writerOf(source: MemorySource): MemoryWriter {
  return source === "ai" ? "ai" : "person";
}

export function isSameLayer(a: MemoryLayer, b: MemoryLayer): boolean {
  return a.workspace_id === b.workspace_id && a.tier === b.tier && a.scope_id === b.scope_id;
}

const PRIORITY_BY_REASON = new Map([
  ["manual", 90],
  ["asked", 85],
  ["correction", 75],
  ["position_merge", 70],
  ["position_copy", 70],
  ["preference", 65],
  ["merge", 60],
  ["fact", 40],
]);

export function defaultPriority({ source, reason = "" }: { source?: string; reason?: string }): number {
  if (source === "review") return 80;
  return PRIORITY_BY_REASON.get(reason) ?? (source === "ai" ? 50 : 90);
}
