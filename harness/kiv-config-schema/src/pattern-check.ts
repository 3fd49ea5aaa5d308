import type { AST } from "@eslint-community/regexpp";

export type PatternCheck = (source: string, flags?: string) => boolean;

const SURROGATES = { first: 0xd800, last: 0xdfff };
const LAST_SINGLE_UNIT = 0xffff;

/**
 * Tells whether a pattern means the same to validators, which read all patterns in unicode mode, as under its own flags.
 * A pattern that it can't judge counts as different.
 */
export async function createPatternCheck(): Promise<PatternCheck> {
  const { RegExpParser } = await import("@eslint-community/regexpp");
  const parser = new RegExpParser();
  const parse = (source: string, unicode: boolean): AST.Pattern =>
    parser.parsePattern(source, 0, source.length, { unicode });

  return (source, flags = "") => {
    if (flags !== "" && flags !== "u") return false;
    let asValidatorsReadIt: AST.Pattern;
    try {
      asValidatorsReadIt = parse(source, true);
    } catch (error) {
      if (error instanceof SyntaxError) return false;
      throw error;
    }
    if (flags === "u") return true;
    const pattern = parse(source, false);
    return pattern.alternatives.every(portableAlternative) && structureOf(pattern) === structureOf(asValidatorsReadIt);
  };
}

function structureOf(pattern: AST.Pattern): string {
  return JSON.stringify(pattern, (key, member: unknown) => (key === "parent" ? undefined : member));
}

/**
 * Without unicode mode, some characters count as two. That makes no difference to a search for any one character, nor
 * where any number of them may come.
 */
function portableAlternative({ elements }: AST.Alternative): boolean {
  const [wide, ...others] = elements.filter((element) => !bmpOnly(element));
  if (wide === undefined) return true;
  if (others.length > 0) return false;
  if (elements.length === 1 && isBroad(wide)) return true;
  const takesAnyNumber = wide.type === "Quantifier" && wide.min <= 1 && wide.max === Infinity && isBroad(wide.element);
  return takesAnyNumber && !elements.some((element) => element.type === "Assertion" && element.kind === "word");
}

/** Whether it matches only characters that never count as two. */
function bmpOnly(element: AST.Element | AST.CharacterClassElement): boolean {
  switch (element.type) {
    case "Character":
      return element.value <= LAST_SINGLE_UNIT && (isBelowSurrogates(element) || isAboveSurrogates(element));
    case "CharacterClassRange": {
      const { min, max } = element;
      return bmpOnly(min) && bmpOnly(max) && (isBelowSurrogates(max) || isAboveSurrogates(min));
    }
    case "CharacterClass":
      return !element.negate && element.elements.every(bmpOnly);
    case "CharacterSet":
      return element.kind !== "any" && element.kind !== "property" && !element.negate;
    case "Quantifier":
      return bmpOnly(element.element);
    case "Assertion":
      return element.kind === "start" || element.kind === "end" || element.kind === "word";
    default:
      return false;
  }
}

/** Whether it matches all characters but some that never count as two. */
function isBroad(element: AST.Element): boolean {
  if (element.type === "CharacterClass") return element.negate && element.elements.every(bmpOnly);
  if (element.type !== "CharacterSet" || element.kind === "property") return false;
  return element.kind === "any" || element.negate;
}

function isBelowSurrogates({ value }: AST.Character): boolean {
  return value < SURROGATES.first;
}

function isAboveSurrogates({ value }: AST.Character): boolean {
  return value > SURROGATES.last;
}
