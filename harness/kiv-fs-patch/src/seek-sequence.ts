const withoutTypography = (line: string): string =>
  line
    .trim()
    .replace(/[\u2010-\u2015\u2212]/g, "-")
    .replace(/[\u2018-\u201B]/g, "'")
    .replace(/[\u201C-\u201F]/g, '"')
    .replace(/[\u00A0\u2002-\u200A\u202F\u205F\u3000]/g, " ");

type Normalize = (line: string) => string;

/** How lines are made comparable, from strict to tolerant. */
const MATCHING_PASSES: readonly Normalize[] = [
  (line) => line,
  (line) => line.trimEnd(),
  (line) => line.trim(),
  withoutTypography,
];

interface NormalizedLines {
  readonly lines: readonly string[];
  readonly distinct: ReadonlySet<string>;
}

/** The lines of a file. Each pass normalizes them once, however many hunks are looked for. */
export class SearchableLines {
  readonly lines: readonly string[];
  private readonly byPass = new Map<Normalize, NormalizedLines>();

  constructor(lines: readonly string[]) {
    this.lines = lines;
  }

  normalized(normalize: Normalize): NormalizedLines {
    const known = this.byPass.get(normalize);
    if (known) return known;
    const lines = this.lines.map(normalize);
    const normalized = { lines, distinct: new Set(lines) };
    this.byPass.set(normalize, normalized);
    return normalized;
  }
}

/**
 * The index at which the pattern's lines stand one after another, from `start` on; with `atEnd` only as the last lines. A
 * strict match anywhere wins over a tolerant one that comes earlier.
 */
export function seekSequence(
  file: SearchableLines,
  pattern: readonly string[],
  start: number,
  atEnd: boolean,
): number | undefined {
  if (pattern.length === 0) return start;
  const first = atEnd ? Math.max(start, file.lines.length - pattern.length) : start;
  for (const normalize of MATCHING_PASSES) {
    const { lines, distinct } = file.normalized(normalize);
    const wanted = pattern.map(normalize);
    // Spares a scan of the whole file for each hunk that only a later pass matches.
    if (!wanted.every((line) => distinct.has(line))) continue;
    const found = indexOfSequence(lines, wanted, first);
    if (found !== undefined) return found;
  }
  return undefined;
}

/** The Knuth-Morris-Pratt search: it takes linear time, also where the pattern nearly matches at every line. */
function indexOfSequence(lines: readonly string[], pattern: readonly string[], start: number): number | undefined {
  /** For each prefix of the pattern, the length of the longest shorter prefix that it ends with. */
  const fallback = [0];
  const advance = (matched: number, line: string | undefined): number => {
    let length = matched;
    while (length > 0 && line !== pattern[length]) length = fallback[length - 1] ?? 0;
    return line === pattern[length] ? length + 1 : 0;
  };
  for (const line of pattern.slice(1)) fallback.push(advance(fallback.at(-1) ?? 0, line));

  let matched = 0;
  for (let index = start; index < lines.length; index += 1) {
    matched = advance(matched, lines[index]);
    if (matched === pattern.length) return index + 1 - matched;
  }
  return undefined;
}
