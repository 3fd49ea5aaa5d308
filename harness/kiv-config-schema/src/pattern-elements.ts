/**
 * What an element of a pattern matches: "narrow" only characters that are a single UTF-16 unit, "broad" all characters
 * but some of those, "edge" the place between a word and what isn't one.
 */
export type ElementKind = "narrow" | "broad" | "edge";

export interface PatternElement {
  readonly kind: ElementKind;
  /** How often it may come. Absent without a quantifier. */
  readonly times?: { readonly min: number; readonly max: number };
}

interface Atom {
  readonly kind: ElementKind;
  /** Where the pattern goes on. */
  readonly end: number;
  /** Absent for what is no single character. */
  readonly code?: number;
}

const SURROGATES = { first: 0xd800, last: 0xdfff };
const QUANTIFIER = /(?:([*+?])|\{(\d+)(,?)(\d*)\})\??/y;

/**
 * The elements of each alternative of a pattern. Nothing when there are groups, references or other elements whose
 * meaning can't be told from a look at them alone. The pattern's syntax has been checked.
 */
export function elementsOf(pattern: string): PatternElement[][] | undefined {
  const alternatives: PatternElement[][] = [[]];
  for (let at = 0; at < pattern.length;) {
    if (pattern[at] === "|") {
      alternatives.push([]);
      at += 1;
      continue;
    }
    const atom = atomAt(pattern, at);
    if (atom === undefined) return undefined;
    QUANTIFIER.lastIndex = atom.end;
    const quantifier = QUANTIFIER.exec(pattern);
    alternatives.at(-1)?.push(quantifier ? { kind: atom.kind, times: timesOf(quantifier) } : { kind: atom.kind });
    at = quantifier ? QUANTIFIER.lastIndex : atom.end;
  }
  return alternatives;
}

function timesOf([, sign, least, comma, most]: RegExpExecArray): { min: number; max: number } {
  if (sign !== undefined) return { min: sign === "+" ? 1 : 0, max: sign === "?" ? 1 : Infinity };
  const min = Number(least);
  return { min, max: comma === "" ? min : most === "" ? Infinity : Number(most) };
}

function atomAt(pattern: string, at: number): Atom | undefined {
  switch (pattern[at]) {
    case "(":
      return undefined;
    case ".":
      return { kind: "broad", end: at + 1 };
    case "[":
      return classAt(pattern, at + 1);
    default:
      return characterAt(pattern, at);
  }
}

function characterAt(pattern: string, at: number): Atom | undefined {
  if (pattern[at] !== "\\") return character(pattern.charCodeAt(at), at + 1);
  const letter = pattern[at + 1] ?? "";
  if ("dsw".includes(letter)) return { kind: "narrow", end: at + 2 };
  if ("DSW".includes(letter)) return { kind: "broad", end: at + 2 };
  if ("bB".includes(letter)) return { kind: "edge", end: at + 2 };
  const digits = /^(?:u[\da-f]{4}|x[\da-f]{2})/i.exec(pattern.slice(at + 1))?.[0];
  if (digits !== undefined) return character(parseInt(digits.slice(1), 16), at + 1 + digits.length);
  if (letter === "c") return character(0, at + 3);
  return /[tnrvf0^$\\.*+?()[\]{}|/-]/.test(letter) ? character(letter.charCodeAt(0), at + 2) : undefined;
}

/** Half of a character that takes two units has no meaning of its own. */
function character(code: number, end: number): Atom | undefined {
  return code >= SURROGATES.first && code <= SURROGATES.last ? undefined : { kind: "narrow", end, code };
}

function classAt(pattern: string, start: number): Atom | undefined {
  const isNegated = pattern[start] === "^";
  let at = isNegated ? start + 1 : start;
  while (pattern[at] !== "]") {
    const member = characterAt(pattern, at);
    if (member === undefined || member.kind === "broad") return undefined;
    at = member.end;
    if (pattern[at] !== "-" || pattern[at + 1] === "]") continue;
    const last = characterAt(pattern, at + 1);
    if (last === undefined || isAbove(member) !== isAbove(last)) return undefined;
    at = last.end;
  }
  return { kind: isNegated ? "broad" : "narrow", end: at + 1 };
}

function isAbove({ code = 0 }: Atom): boolean {
  return code > SURROGATES.last;
}
