/**
 * Checks a version against a range by turning both into triples of numbers; one matching part
 * between "||" is enough. Text that isn't three plain numbers, such as a prerelease, matches
 * nothing.
 */
type Version = [major: number, minor: number, patch: number];

/** Whether a version of the script runtime lies in a range such as "^20.12.0 || >=22.0.0". */
export function nodeVersionSatisfies(version: string, range: string): boolean {
  const actual = versionOf(version);
  return actual !== undefined && range.split("||").some((part) => satisfies(actual, part.trim()));
}

function satisfies(actual: Version, part: string): boolean {
  const [, sign = "", text = ""] = /^(\^|>=)?(.*)$/.exec(part) ?? [];
  const wanted = versionOf(text);
  if (!wanted) return false;
  const order = compare(actual, wanted);
  if (sign === "") return order === 0;
  // With "^20.12.0", 20.11.1 is too low and 21.0.0 has another major number.
  return order >= 0 && (sign === ">=" || actual[0] === wanted[0]);
}

function versionOf(text: string): Version | undefined {
  const [, major, minor, patch] = /^v?(\d+)\.(\d+)\.(\d+)$/.exec(text.trim()) ?? [];
  return major === undefined ? undefined : [Number(major), Number(minor), Number(patch)];
}

function compare(a: Version, b: Version): number {
  return a[0] - b[0] || a[1] - b[1] || a[2] - b[2];
}
