/*
 * Defines a candidate for a prompt and the two orders in which candidates are ranked. Both put
 * pinned entries and then those by a person first; after that one goes by priority and the other
 * by age.
 */
import type { MemoryEntry } from "./memory-item.ts";

/** The layers that a run sees, the nearest first. */
export const RUN_LAYERS = ["role", "position", "company"] as const;

export interface MemoryCandidate {
  entry: Pick<MemoryEntry, "id" | "body" | "priority" | "written_by" | "heading" | "last_used_at"> & {
    added_at?: string;
  };
  layer: (typeof RUN_LAYERS)[number];
  pinned: boolean;
}

/**
 * At equal priority the nearer layer wins, then the latest use, then the older entry. The id
 * settles the rest, so the input order doesn't matter.
 */
export function compareResident(a: MemoryCandidate, b: MemoryCandidate): number {
  return (
    compareStanding(a, b) ||
    b.entry.priority - a.entry.priority ||
    RUN_LAYERS.indexOf(a.layer) - RUN_LAYERS.indexOf(b.layer) ||
    compareText(b.entry.last_used_at, a.entry.last_used_at) ||
    compareText(a.entry.added_at, b.entry.added_at) ||
    compareText(a.entry.id, b.entry.id)
  );
}

export function newestFirst(list: readonly MemoryCandidate[]): MemoryCandidate[] {
  return list.toSorted(
    (a, b) =>
      compareStanding(a, b) || compareText(b.entry.added_at, a.entry.added_at) || compareText(a.entry.id, b.entry.id),
  );
}

/** Pinned ones first, then what a person wrote. */
function compareStanding(a: MemoryCandidate, b: MemoryCandidate): number {
  const isByPerson = ({ entry }: MemoryCandidate): number => Number(entry.written_by === "person");
  return Number(b.pinned) - Number(a.pinned) || isByPerson(b) - isByPerson(a);
}

/**
 * A missing time counts as the earliest.
 */
function compareText(a = "", b = ""): number {
  return Number(a > b) - Number(a < b);
}
