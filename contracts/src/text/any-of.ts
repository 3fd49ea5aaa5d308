/**
 * One pattern that matches where any of the given ones does, whatever the case. The word tables are written with it,
 * a phrasing to a line. They run on texts of any length, so every gap in them has an upper bound.
 */
export function anyOf(...patterns: RegExp[]): RegExp {
  return new RegExp(patterns.map(({ source }) => `(?:${source})`).join("|"), "i");
}

/** One pattern that matches the given ones in a row, whatever the case. */
export function inOrder(...patterns: RegExp[]): RegExp {
  return new RegExp(patterns.map(({ source }) => `(?:${source})`).join(""), "i");
}
