/*
 * Turns the text of a five-field cron expression into the values that each field selects, plus one
 * canonical text. That text is rebuilt from the values and from whether the field began with a
 * star, so `0,15,30,45` and `0-45/15` come out alike. Input that doesn't fit throws what
 * `syntaxError` builds, and `Cron.parse` gets it as a rejection through `parseRecurrence`. The
 * star flags travel beside the values because `cronDateMatch` needs them.
 */
import { CRON_FIELDS, type CronFieldSpec, cronFieldValues } from "./cron-field.ts";
import { syntaxError } from "./recurrence.ts";

export interface ParsedCron {
  /** The canonical text, which parses back to the same. */
  readonly expression: string;
  readonly minutes: readonly number[];
  readonly hours: readonly number[];
  readonly daysOfMonth: readonly number[];
  readonly months: readonly number[];
  /** Sunday is 0. */
  readonly daysOfWeek: readonly number[];
  readonly dayOfMonthStar: boolean;
  readonly dayOfWeekStar: boolean;
}

export function parseCronExpression(expression: unknown): ParsedCron {
  // Refusing outer whitespace here means that the split below yields no empty field at either end.
  if (typeof expression !== "string" || expression === "" || expression.trim() !== expression) {
    throw syntaxError("cron.expression must be a non-empty trimmed string.");
  }
  const texts = expression.split(/\s+/);
  if (texts.length !== CRON_FIELDS.length) {
    throw syntaxError(
      "cron.expression must contain exactly five whitespace-separated fields: minute hour day-of-month month day-of-week.",
    );
  }
  const field = (place: 0 | 1 | 2 | 3 | 4) => parseField(texts[place] ?? "", CRON_FIELDS[place]);
  const fields = [field(0), field(1), field(2), field(3), field(4)] as const;
  const [minute, hour, dayOfMonth, month, dayOfWeek] = fields;
  return {
    expression: fields.map(({ canonical }) => canonical).join(" "),
    minutes: minute.values,
    hours: hour.values,
    daysOfMonth: dayOfMonth.values,
    months: month.values,
    daysOfWeek: dayOfWeek.values,
    dayOfMonthStar: dayOfMonth.star,
    dayOfWeekStar: dayOfWeek.star,
  };
}

function parseField(text: string, spec: CronFieldSpec): { values: number[]; canonical: string; star: boolean } {
  const values = cronFieldValues(text, spec);
  if (values === undefined) {
    const { name, min, max } = spec;
    throw syntaxError(
      `cron ${name} must be a list of *, numbers or ranges from ${min} to ${max}, with optional steps.`,
    );
  }
  // A leading star changes how the two day fields combine, so the canonical text keeps it.
  const star = text.startsWith("*");
  return { values, star, canonical: star ? encodeStarCronField(values, spec) : encodeCronField(values) };
}

function encodeCronField(values: readonly number[]): string {
  const [first = 0, second] = values;
  if (second === undefined) return String(first);
  const step = second - first;
  // Evenly spaced values become one range: `5/15` in minutes selects 5, 20, 35 and 50, which gives
  // `5-50/15`.
  if (values.every((value, place) => value === first + place * step)) {
    return `${first}-${values.at(-1)}${step === 1 ? "" : `/${step}`}`;
  }
  // Uneven values are joined where they are adjacent, so 1, 2, 3 and 10 give `1-3,10`.
  const runs: { from: number; to: number }[] = [];
  for (const value of values) {
    const run = runs.at(-1);
    if (run?.to === value - 1) run.to = value;
    else runs.push({ from: value, to: value });
  }
  return runs.map(({ from, to }) => (from === to ? from : `${from}-${to}`)).join(",");
}

/** The step that covers most of the values, and the others after it. */
function encodeStarCronField(values: readonly number[], { name, min, max, canonicalMax }: CronFieldSpec): string {
  if (values.length === canonicalMax - min + 1) return "*";
  // Walks only get shorter as the step grows, so the first that fits is the longest.
  for (let step = 1; step <= max - min + 1; step += 1) {
    const remainder = values.filter((value) => (value - min) % step !== 0);
    const walkLength = Math.floor((canonicalMax - min) / step) + 1;
    if (values.length - remainder.length < walkLength) continue;
    return remainder.length === 0 ? `*/${step}` : `*/${step},${encodeCronField(remainder)}`;
  }
  throw syntaxError(`${name} cannot keep a leading \`*\`.`);
}
