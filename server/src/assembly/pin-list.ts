import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecord } from "@quorvane-ai/kiv-util-values";

/** The one version of an outside program that a release works with. Each platform has its own download. */
export interface PinList {
  cli: { version: string; assets: Record<string, unknown> };
}

const MOST_DIRECTORIES = 8;

/** A file that lies beside the release: in the directory, or in one of those above it. */
export function findReleaseFile(name: string, from = import.meta.dirname): string | undefined {
  let directory = from;
  for (let looked = 0; looked < MOST_DIRECTORIES; looked++, directory = dirname(directory)) {
    if (existsSync(join(directory, name))) return join(directory, name);
  }
  return undefined;
}

export function isPinList(json: unknown): json is PinList {
  const { version, assets } = isRecord(json) && isRecord(json.cli) ? json.cli : {};
  return typeof version === "string" && isRecord(assets);
}
