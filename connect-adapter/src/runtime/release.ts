import { readFileSync } from "node:fs";
import { join } from "node:path";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { isVersionDir } from "./layout.ts";

/** In a release: which package is pinned. */
const REVEV_CONNECTOR_PIN = "pin.json";
/** In a release: that package and all that it needs, each with its integrity value. */
const REVEV_CONNECTOR_LOCKFILE = "package-lock.json";

/** A directory with the runtime's packages, as our packing script writes it. */
export interface ConnectorRelease {
  directory: string;
  version: string;
  /** The script runtimes that it runs on. */
  node: string;
  packages: number;
}

export function readRelease(directory: string): ConnectorRelease {
  const read = (name: string): Record<string, unknown> =>
    recordOf(JSON.parse(readFileSync(join(directory, name), "utf8")));
  const { version, node } = read(REVEV_CONNECTOR_PIN);
  if (!isVersionDir(textOf(version))) throw new Error(`${directory} pins no version`);
  const packages = lockedPackageCount(read(REVEV_CONNECTOR_LOCKFILE));
  return { directory, version: textOf(version), node: textOf(node), packages };
}

/** How many packages an installation fetches. */
export function lockedPackageCount(lock: Record<string, unknown>): number {
  const entries = Object.entries(recordOf(lock.packages));
  return entries.filter(([path, entry]) => path !== "" && isRecord(entry) && entry.resolved !== undefined).length;
}
