const VERSION = /^v?(\d+)\.(\d+)\.(\d+)(?:-[A-Za-z]+\.(\d+))?/;

/** A release comes after its prereleases, whose letters don't count. What is no version counts as 0.0.0. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const others = numbersOf(b);
  const difference = numbersOf(a)
    .map((number, index) => number - (others[index] ?? 0))
    .find((each) => each !== 0);
  return difference === undefined ? 0 : difference < 0 ? -1 : 1;
}

function numbersOf(text: string): number[] {
  const [, major = 0, minor = 0, patch = 0, prerelease = Number.MAX_SAFE_INTEGER] = VERSION.exec(text.trim()) ?? [];
  return [major, minor, patch, prerelease].map(Number);
}
