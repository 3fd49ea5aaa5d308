const withoutTypography = (line: string): string =>
  line
    .trim()
    .replace(/[\u2010-\u2015\u2212]/g, "-")
    .replace(/[\u2018-\u201B]/g, "'")
    .replace(/[\u201C-\u201F]/g, '"')
    .replace(/[\u00A0\u2002-\u200A\u202F\u205F\u3000]/g, " ");

/** How lines are made comparable, from strict to tolerant. */
const MATCHING_PASSES: readonly ((line: string) => string)[] = [
  (line) => line,
  (line) => line.trimEnd(),
  (line) => line.trim(),
  withoutTypography,
];

/**
 * The index at which the pattern's lines stand one after another, from `start` on; with `atEnd` only as the last lines. A
 * strict match anywhere wins over a tolerant one that comes earlier.
 */
export function seekSequence(
  lines: readonly string[],
  pattern: readonly string[],
  start: number,
  atEnd: boolean,
): number | undefined {
  if (pattern.length === 0) return start;
  const last = lines.length - pattern.length;
  const first = atEnd ? Math.max(start, last) : start;
  for (const normalize of MATCHING_PASSES) {
    const wanted = pattern.map(normalize);
    for (let index = first; index <= last; index += 1) {
      if (wanted.every((line, offset) => normalize(lines[index + offset] ?? "") === line)) return index;
    }
  }
  return undefined;
}
