/** Only the formats under which the bare number would say something else: 45717 for a day, 0.15 for 15%. */
export type NumberKind = "plain" | "percent" | "date";

/** How a workbook shows its numbers. */
export interface NumberStyles {
  /** By the index of a cell's style. */
  kinds: readonly NumberKind[];
  /** Its days count from 1904, and not from 1900. */
  from1904: boolean;
}

/** The ids of the built-in date and time formats, with those of East Asia. */
const BUILT_IN_DATES = [
  [14, 22],
  [27, 36],
  [45, 45],
  [47, 47],
  [50, 58],
] as const;
const BUILT_IN_PERCENTS = new Set([9, 10]);
const MAX_FORMAT_CHARS = 255;
const LITERALS = /"[^"]*"|[\\_*].|\[[^\]]*\]/g;
/** Such as "[h]:mm", which counts on past a day. */
const ELAPSED = /\[(?:h+|m+|s+)\]/i;

const DAY_SECONDS = 86_400;
const DAY_OF_1970 = { from1900: 25_569, from1904: 24_107 };
const LAST_DAY = 2_950_000;

/** `codes`: the workbook's own formats, by their id. */
export function numberKindOf(id: number, codes: ReadonlyMap<number, string>): NumberKind {
  const code = codes.get(id)?.slice(0, MAX_FORMAT_CHARS);
  if (code === undefined) {
    if (BUILT_IN_PERCENTS.has(id)) return "percent";
    return BUILT_IN_DATES.some(([first, last]) => id >= first && id <= last) ? "date" : "plain";
  }
  const signs = code.replace(LITERALS, "");
  if (signs.includes("%")) return "percent";
  return /[ymdhs]/i.test(signs) && !/[0#?]/.test(signs.replace(/s\.0+/i, "")) && !ELAPSED.test(code) ? "date" : "plain";
}

export function numberText(value: number, style: number, { kinds, from1904 }: NumberStyles): string {
  if (!Number.isFinite(value)) return "";
  if (kinds[style] === "percent") return `${digitsOf(value * 100)}%`;
  return kinds[style] === "date" && value >= 0 && value <= LAST_DAY ? dateText(value, from1904) : digitsOf(value);
}

/** As a sheet shows it: 0.1 + 0.2 is 0.3. */
function digitsOf(value: number): string {
  return String(Number(value.toPrecision(15)));
}

/** A whole number is a day, and a fraction alone a time of day. */
function dateText(days: number, from1904: boolean): string {
  const seconds = Math.round((days - DAY_OF_1970[from1904 ? "from1904" : "from1900"]) * DAY_SECONDS);
  const moment = new Date(seconds * 1000).toISOString();
  const [day, time] = [moment.slice(0, 10), moment.slice(11, 19).replace(/:00$/, "")];
  if (days < 1) return time;
  return time === "00:00" ? day : `${day} ${time}`;
}
