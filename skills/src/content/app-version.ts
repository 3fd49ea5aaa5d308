/*
 * Orders two versions by their numbers, then by the pre-release parts that `partsOf` splits off.
 */
import { compareVersionParts } from "../documents/versions.ts";

/** -1, 0 or 1. A pre-release ranks below its release. */
export function compareAppVersion(a: string, b: string): number {
  const [left, right] = [partsOf(a), partsOf(b)];
  // Missing numbers count as 0, so 1.2 equals 1.2.0.
  for (let index = 0; index < Math.max(left.main.length, right.main.length); index += 1) {
    const difference = (left.main[index] ?? 0) - (right.main[index] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  // For 1.0.0 against 1.0.0-beta this gives 1 - 0 = 1.
  if (!left.pre || !right.pre) return Number(!left.pre) - Number(!right.pre);
  for (const [index, identifier] of left.pre.entries()) {
    const other = right.pre[index];
    const order = other === undefined ? 1 : compareVersionParts(identifier, other);
    if (order !== 0) return order;
  }
  // All shared parts are equal here, so beta ranks below beta.1.
  return left.pre.length < right.pre.length ? -1 : 0;
}

function partsOf(version: string): { main: number[]; pre?: string[] } {
  // Later hyphens stay in the pre-release: 1.0.0-rc-1.2 gives "rc-1" and "2".
  const [main = "", ...rest] = version.trim().replace(/^v/, "").split("-");
  return {
    main: main.split(".").map((piece) => Number(/^\d+/.exec(piece)?.[0] ?? 0)),
    ...(rest.length > 0 && { pre: rest.join("-").split(".") }),
  };
}
