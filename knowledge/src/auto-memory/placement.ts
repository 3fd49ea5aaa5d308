import type { MemoryEntry } from "../memory/memory-item.ts";
import { jaccard } from "../ngrams.ts";
import type { AutoMemoryCandidate } from "./candidates.ts";
import { clausesConflict, clausesOf, droppedClauses } from "./clauses.ts";
import { AUTO_MEMORY_MAX_CHARS, AUTO_MEMORY_SAME, characterCount, normalizeMemoryText } from "./wording.ts";

/** How a text joins a layer. */
export type Placement =
  | { as: "addition"; body: string }
  /** "proposal": the replacement waits for a person. */
  | { as: "replacement" | "proposal"; body: string; old: MemoryEntry; isMerged: boolean };

/** Two texts that contradict each other are about the same thing only when they are this similar. */
const SAME_SUBJECT = 0.4;

/** Whether a text says nothing that `known` doesn't. What the person asked for gives way only to the very same words. */
export function repeats({ text, asked }: AutoMemoryCandidate, known: string): boolean {
  if (normalizeMemoryText(text) === normalizeMemoryText(known)) return true;
  return !asked && jaccard(text, known) >= AUTO_MEMORY_SAME && !contradicts(text, known);
}

/** A replacement carries over the clauses that it would drop without a reason. When they don't fit, both stay. */
export function placeAmong(live: readonly MemoryEntry[], candidate: AutoMemoryCandidate, brief: string): Placement {
  const { text, asked, replaces } = candidate;
  const old =
    namedBy(replaces, live) ??
    live.findLast(({ body }) => jaccard(text, body) >= SAME_SUBJECT && contradicts(text, body));
  if (!old) return { as: "addition", body: text };

  const isWholeEntry = normalizeMemoryText(replaces ?? "") === normalizeMemoryText(old.body);
  const dropped =
    isWholeEntry && clausesOf(old.body).length === 1 ? [] : droppedClauses(old.body, text, brief, replaces);
  const body = [text, ...dropped].join("；");
  if (characterCount(body) > AUTO_MEMORY_MAX_CHARS) return { as: "addition", body: text };

  const isPersons = old.pinned || old.written_by === "person";
  return { as: isPersons && !asked ? "proposal" : "replacement", body, old, isMerged: dropped.length > 0 };
}

function namedBy(replaces: string | undefined, live: readonly MemoryEntry[]): MemoryEntry | undefined {
  const quoted = normalizeMemoryText(replaces ?? "");
  if (quoted.length < 2) return undefined;
  return (
    live.find(({ body }) => normalizeMemoryText(body) === quoted) ??
    live.findLast(({ body }) => normalizeMemoryText(body).includes(quoted))
  );
}

function contradicts(text: string, known: string): boolean {
  return clausesOf(known).some((clause) => clausesConflict(clause, text));
}
