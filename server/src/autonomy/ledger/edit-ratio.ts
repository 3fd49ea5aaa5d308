/** No comparison costs more than the square of this. */
const COMPARED = 600;

/** The share of a text that a person changed, from 0 to 1. */
export function computeTextEditRatio(before: string, after: string): number {
  const [a, b] = [before.trim(), after.trim()];
  if (a === b) return 0;
  const longer = Math.max(a.length, b.length);
  const [restA, restB] = withoutSharedEnds(a, b);
  // What isn't compared counts as changed, so an edit far down never passes for none.
  const uncompared = Math.max(0, restA.length - COMPARED, restB.length - COMPARED);
  return Math.min(1, (levenshtein(restA.slice(0, COMPARED), restB.slice(0, COMPARED)) + uncompared) / longer);
}

function withoutSharedEnds(a: string, b: string): [string, string] {
  const shorter = Math.min(a.length, b.length);
  let head = 0;
  while (head < shorter && a[head] === b[head]) head += 1;
  let tail = 0;
  while (head + tail < shorter && a.at(-1 - tail) === b.at(-1 - tail)) tail += 1;
  return [a.slice(head, a.length - tail), b.slice(head, b.length - tail)];
}

function levenshtein(a: string, b: string): number {
  const row = Array.from({ length: b.length }, (_, index) => index + 1);
  let distance = b.length;
  for (let i = 0; i < a.length; i += 1) {
    let diagonal = i;
    distance = i + 1;
    for (const [j, above] of row.entries()) {
      distance = Math.min(above + 1, distance + 1, diagonal + Number(a[i] !== b[j]));
      diagonal = above;
      row[j] = distance;
    }
  }
  return distance;
}
