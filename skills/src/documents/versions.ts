/*
 * Orders dotted version strings by their first differing part, so "1.10" comes after "1.9".
 */
import { compareText } from "./body-text.ts";

/** -1, 0 or 1. Part by part: as numbers where both are, else as texts. */
export function compareSkillVersions(a: string, b: string): number {
  const [left, right] = [a.split("."), b.split(".")];
  for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
    // A part that one side lacks counts as "0", so "1.2" and "1.2.0" are equal.
    const order = compareVersionParts(left[index] ?? "0", right[index] ?? "0");
    if (order !== 0) return order;
  }
  return 0;
}

export function compareVersionParts(a: string, b: string): number {
  const [x, y] = [Number(a), Number(b)];
  return Number.isFinite(x) && Number.isFinite(y) ? Number(x > y) - Number(x < y) : compareText(a, b);
}
