import { normalizeBody } from "./body-text.ts";
import type { RawSection } from "./sections.ts";

/** From 0 to 1: the Dice coefficient of their character pairs. Case and blanks don't count. */
export function headingSimilarity(a: string, b: string): number {
  const [first, second] = [squeezed(a), squeezed(b)];
  if (first === second) return first === "" ? 0 : 1;
  const [pairs, otherPairs] = [bigramsOf(first), bigramsOf(second)];
  if (pairs.length === 0 || otherPairs.length === 0) return 0;

  const free = new Map<string, number>();
  for (const pair of pairs) free.set(pair, (free.get(pair) ?? 0) + 1);
  let common = 0;
  for (const pair of otherPairs) {
    const copies = free.get(pair) ?? 0;
    if (copies === 0) continue;
    free.set(pair, copies - 1);
    common += 1;
  }
  return (2 * common) / (pairs.length + otherPairs.length);
}

function squeezed(heading: string): string {
  return heading.toLowerCase().replace(/\s+/g, "");
}

function bigramsOf(text: string): string[] {
  return Array.from({ length: Math.max(text.length - 1, 0) }, (_, index) => text.slice(index, index + 2));
}

/**
 * The known sections that were cut into several. `claim` has, for each of `raws`, the known section that it was matched
 * to. By the known section's id, it gives the index of the one that kept the id, and then those of the pieces.
 */
export function detectSplits(
  raws: readonly RawSection[],
  claim: readonly ({ id: string } | undefined)[],
  pool: readonly { id: string; body?: string }[],
): Map<string, number[]> {
  const bodies = raws.map(({ body }) => normalizeBody(body));
  const anchors = new Map(claim.flatMap((known, index) => (known ? [[known.id, index] as const] : [])));
  const shortened = pool.flatMap(({ id, body = "" }) => {
    const [anchor = -1, parent] = [anchors.get(id), normalizeBody(body)];
    const kept = bodies[anchor];
    return kept && kept !== parent && parent.includes(kept) ? [{ id, anchor, parent }] : [];
  });

  const groups = new Map<string, number[]>();
  for (const [index, piece] of bodies.entries()) {
    if (claim[index] || piece === "") continue;
    const source = shortened.find(({ parent }) => parent.includes(piece));
    if (source) groups.set(source.id, [...(groups.get(source.id) ?? [source.anchor]), index]);
  }
  return groups;
}
