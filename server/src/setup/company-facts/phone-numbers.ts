import { singleSpaced } from "@plenvaro/contracts/lenient";
import { CALLING_CODE } from "./calling-codes.ts";

const EXTENSION = /\s*((?:ext\.?|x|转|分机)\s*\d+)$/i;
const FEWEST_DIGITS = 7;
const LONGEST_CODE = 3;
const CODES: ReadonlySet<string> = new Set(CALLING_CODE.values());
/** There a leading zero belongs to the number, also when it is dialled from abroad. */
const KEEPS_ZERO = "39";

/** With its calling code, as somebody abroad dials it. A number that can't be written so stays as it is. */
export function formatPhoneIntl(raw: string, country?: string): string {
  const cleaned = singleSpaced(raw);
  const extension = EXTENSION.exec(cleaned)?.[1];
  const number = cleaned.replace(EXTENSION, "");
  const digits = number.replace(/\D/g, "");
  if (digits.length < FEWEST_DIGITS) return cleaned;
  const ending = extension === undefined ? "" : ` ${extension}`;
  const written = (code: string, national: string): string => `+${code} ${nationalGroups(code, national)}${ending}`;

  if (/^\(?(?:\+|00)/.test(number)) {
    const dialled = number.includes("+") ? digits : digits.slice(2);
    const code = codeOf(dialled);
    if (code === undefined) return `+${dialled}${ending}`;
    return written(code, code === KEEPS_ZERO ? dialled.slice(code.length) : withoutZeros(dialled.slice(code.length)));
  }
  const code = CALLING_CODE.get(country?.trim().toUpperCase() ?? "");
  return code === undefined ? cleaned : written(code, nationalOf(code, digits));
}

export function nationalGroups(code: string, digits: string): string {
  if (code === "86") {
    if (/^1\d{10}$/.test(digits)) return grouped(digits, 3, 4);
    const area = /^(?:10|2\d)/.test(digits) ? 2 : 3;
    const rest = digits.slice(area);
    const first = rest.length === 8 ? 4 : rest.length === 7 ? 3 : rest.length;
    return `${digits.slice(0, area)} ${grouped(rest, first)}`;
  }
  if (code === "1" && digits.length === 10) return grouped(digits, 3, 3);
  return (code === "852" || code === "65") && digits.length === 8 ? grouped(digits, 4) : digits;
}

/** Without what is dialled only inside the country, and a calling code that was written without its "+". */
function nationalOf(code: string, digits: string): string {
  if (code === "86" && /^861\d{10}$/.test(digits)) return digits.slice(2);
  if (code === "1" && /^1\d{10}$/.test(digits)) return digits.slice(1);
  const isTrunk = code !== KEEPS_ZERO && digits.startsWith("0") && digits.length > FEWEST_DIGITS;
  return isTrunk ? digits.slice(1) : digits;
}

function codeOf(digits: string): string | undefined {
  const starts = Array.from({ length: LONGEST_CODE }, (_, index) => digits.slice(0, LONGEST_CODE - index));
  return starts.find((start) => CODES.has(start));
}

function withoutZeros(national: string): string {
  const zeros = /^0*/.exec(national)?.[0].length ?? 0;
  return national.slice(Math.max(0, Math.min(zeros, national.length - FEWEST_DIGITS)));
}

/** Groups of these sizes, and one with what is left. */
function grouped(digits: string, ...sizes: number[]): string {
  const groups: string[] = [];
  let at = 0;
  for (const size of [...sizes, Infinity]) {
    const group = digits.slice(at, at + size);
    if (group !== "") groups.push(group);
    at += size;
  }
  return groups.join(" ");
}
