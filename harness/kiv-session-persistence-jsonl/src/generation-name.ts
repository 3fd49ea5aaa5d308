/** How a log is stored: as plain text, or as Zstandard frames of it. */
export const COMPRESSIONS = ["none", "zstd"] as const;
export type Compression = (typeof COMPRESSIONS)[number];

const SUFFIXES: Readonly<Record<Compression, string>> = { none: ".jsonl", zstd: ".jsonl.zstd" };

export function logSuffix(compression: Compression): string {
  return SUFFIXES[compression];
}

/** The name of a session's log in one version of the format. It is the same for every session. */
export function generationLogFilename(version: number, compression: Compression): string {
  return `v${version}${logSuffix(compression)}`;
}

/** The version in a name that `generationLogFilename` gives for this compression, and nothing for any other name. */
export function parseGenerationLogFilename(name: string, compression: Compression): number | undefined {
  const digits = /^v(\d+)\./.exec(name)?.[1];
  if (digits === undefined || generationLogFilename(Number(digits), compression) !== name) return undefined;
  return Number(digits);
}
