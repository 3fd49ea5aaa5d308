export interface CronFieldSpec {
  name: string;
  min: number;
  /** The largest value that may be written. */
  max: number;
  /** The largest value that is kept: one beyond it wraps around, so that weekday 7 is Sunday. */
  canonicalMax: number;
}

/** In the order in which they are written. */
export const CRON_FIELDS = [
  { name: "minute", min: 0, max: 59, canonicalMax: 59 },
  { name: "hour", min: 0, max: 23, canonicalMax: 23 },
  { name: "day-of-month", min: 1, max: 31, canonicalMax: 31 },
  { name: "month", min: 1, max: 12, canonicalMax: 12 },
  { name: "day-of-week", min: 0, max: 7, canonicalMax: 6 },
] as const satisfies readonly CronFieldSpec[];

const TERM = /^(?:\*|(\d+)(?:-(\d+))?)(?:\/(\d+))?$/;

/**
 * The values that one field selects, ascending and without repeats; nothing when it is malformed or out of range. A
 * field is a list of `*`, `5` and `1-5`, each with an optional step. `5/15` runs from 5 to the end.
 */
export function cronFieldValues(text: string, { min, max, canonicalMax }: CronFieldSpec): number[] | undefined {
  const values = new Set<number>();
  for (const term of text.split(",")) {
    const match = TERM.exec(term);
    if (!match) return undefined;
    const [, first, last, step] = match;
    const from = Number(first ?? min);
    const to = Number(last ?? (first === undefined || step !== undefined ? Math.max(from, canonicalMax) : first));
    const stride = Number(step ?? 1);
    if (from < min || to > max || from > to || stride < 1) return undefined;
    for (let value = from; value <= to; value += stride) values.add(value > canonicalMax ? min : value);
  }
  return [...values].sort((a, b) => a - b);
}
