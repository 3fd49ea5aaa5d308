import { textOf } from "../text/lenient.ts";

/** The `requires` of an article that describes what no released app has yet. */
export const HELP_REQUIRES_NEXT = "next";

type Order = -1 | 0 | 1;

/** -1 when `a` is the older version, 1 when it is the newer. Any text is a version: what is no number counts as 0. */
export function compareHelpVersion(a: unknown, b: unknown): Order {
  const [left, right] = [readVersion(a), readVersion(b)];
  return compareCores(left.core, right.core) || comparePreReleases(left.preRelease, right.preRelease);
}

export function helpNeedsNewerApp(requires: string | undefined, appVersion: string): boolean {
  const needed = textOf(requires).trim();
  return needed === HELP_REQUIRES_NEXT || (needed !== "" && compareHelpVersion(needed, appVersion) > 0);
}

function readVersion(version: unknown): { core: string[]; preRelease: string[] } {
  const [core = "", ...rest] = textOf(version).trim().replace(/^v/, "").split("-");
  const preRelease = rest.join("-");
  return {
    core: core.split("."),
    preRelease: preRelease ? preRelease.split(".") : [],
  };
}

function compareCores(left: string[], right: string[]): Order {
  for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
    const order = compare(leadingNumber(left[index]) ?? 0, leadingNumber(right[index]) ?? 0);
    if (order) return order;
  }
  return 0;
}

function comparePreReleases(left: string[], right: string[]): Order {
  // A release is newer than its pre-releases.
  if (left.length === 0 || right.length === 0) return compare(right.length, left.length);
  for (const [index, identifier] of left.entries()) {
    const other = right[index];
    if (other !== undefined && other !== identifier) return compareIdentifiers(identifier, other);
  }
  return compare(left.length, right.length);
}

function compareIdentifiers(left: string, right: string): Order {
  const [a, b] = [leadingNumber(left), leadingNumber(right)];
  return (a !== undefined && b !== undefined && compare(a, b)) || compare(left, right);
}

function leadingNumber(text = ""): number | undefined {
  return /^\d/.test(text) ? Number.parseInt(text, 10) : undefined;
}

function compare<Value extends number | string>(a: Value, b: Value): Order {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
