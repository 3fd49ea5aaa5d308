/**
 * Tells whether two reports belong to one series and cover one period. Both checks first reduce
 * the text: names to bare letters and digits, periods to the dates found in them. Names then match
 * when equal, contained or alike by `dice`; periods match by dates, by start or by wording.
 */
export interface ReportDescription {
  series: string;
  title: string;
  /** As it was written: a date, a range of dates, or words. */
  period: string;
  period_start?: string | undefined;
}

export const SIMILAR_SERIES = 0.7;
const SHORTEST_CONTAINED = 4;

/** "2026-03-02", "2026/3/2", "2026.3.2" and "2026年3月2日". */
const DATE_RE = /(\d{4})[-/.年](\d{1,2})[-/.月](\d{1,2})日?/g;

/** A pair of characters that is repeated matches only as often as both texts have it. */
export function dice(a: string, b: string): number {
  const [ofA, ofB] = [bigramsOf(a), bigramsOf(b)];
  // Each hit pops one pair from here, so "aaa" against "aa" has one hit, not two: 2 * 1 / (2 + 1)
  // = 0.67.
  const unmatched = Map.groupBy(ofB, (bigram) => bigram);
  const hits = ofA.filter((bigram) => unmatched.get(bigram)?.pop() !== undefined).length;
  return hits === 0 ? 0 : (2 * hits) / (ofA.length + ofB.length);
}

export function similarSeries(a: string, b: string): boolean {
  const [x, y] = [reportCore(a), reportCore(b)];
  // Names of punctuation alone would otherwise be equal as empty strings.
  if (x === "" || y === "") return false;
  if (x === y) return true;
  const [shorter, longer] = x.length <= y.length ? [x, y] : [y, x];
  // "weekly" in "weekly sales report" matches here, though `dice` gives only 0.48.
  if (Array.from(shorter).length >= SHORTEST_CONTAINED && longer.includes(shorter)) return true;
  return dice(x, y) >= SIMILAR_SERIES;
}

export function samePeriod(a: ReportDescription, b: ReportDescription): boolean {
  const [datesOfA, datesOfB] = [datesIn(a.period).join("|"), datesIn(b.period).join("|")];
  if (datesOfA !== "" && datesOfB !== "") return datesOfA === datesOfB;
  if (a.period_start !== undefined && b.period_start !== undefined) {
    return a.period_start === b.period_start && datesOfA === "" && datesOfB === "";
  }
  const core = reportCore(a.period);
  return core !== "" && core === reportCore(b.period);
}

/** Only its letters and digits, in one width and case. */
function reportCore(text: string): string {
  const folded = text.normalize("NFKC").toLowerCase();
  return folded.replace(/[^\p{L}\p{N}]/gu, "");
}

function datesIn(text: string): string[] {
  const dates = [...text.normalize("NFKC").matchAll(DATE_RE)];
  // `Number` drops leading zeros, so "2026-03-02" and "2026年3月2日" both give "2026-3-2".
  return dates.map((parts) => parts.slice(1).map(Number).join("-"));
}

function bigramsOf(text: string): string[] {
  const characters = Array.from(text);
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}
