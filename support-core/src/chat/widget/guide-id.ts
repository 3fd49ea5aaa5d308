/**
 * Accepts ids of 1 to 80 characters, beginning with an ASCII letter or digit.
 */
const GUIDE_ID = /^[a-z\d][\w.:-]{0,79}$/i;

export function isGuideId(value: unknown): value is string {
  return typeof value === "string" && GUIDE_ID.test(value);
}
