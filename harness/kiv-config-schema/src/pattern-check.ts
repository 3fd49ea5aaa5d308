import { elementsOf, type PatternElement } from "./pattern-elements.ts";

export type PatternCheck = (source: string, flags?: string) => boolean;

/**
 * Tells whether a pattern means the same to validators, which read all patterns in unicode mode, as under its own flags.
 * A pattern that it can't judge counts as different.
 */
export async function createPatternCheck(): Promise<PatternCheck> {
  return (source, flags = "") => {
    if (flags !== "" && flags !== "u") return false;
    if (!isUnicodePattern(source)) return false;
    return flags === "u" || (elementsOf(source)?.every(isPortable) ?? false);
  };
}

function isUnicodePattern(source: string): boolean {
  try {
    return new RegExp(source, "u") instanceof RegExp;
  } catch (error) {
    if (error instanceof SyntaxError) return false;
    throw error;
  }
}

/**
 * Without unicode mode, some characters count as two. That makes no difference to a search for any one character, nor
 * where any number of them may come.
 */
function isPortable(elements: readonly PatternElement[]): boolean {
  const broad = elements.filter(({ kind }) => kind === "broad");
  if (broad.length === 0) return true;
  const [{ times } = {}] = broad;
  if (broad.length > 1) return false;
  if (times === undefined) return elements.length === 1;
  return times.max === Infinity && times.min <= 1 && !elements.some(({ kind }) => kind === "edge");
}
