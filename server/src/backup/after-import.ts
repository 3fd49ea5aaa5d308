import { rmSync } from "node:fs";
import { join } from "node:path";
import { readTextFile, writeJsonFile } from "@plenvaro/core";
import type { Server } from "../assembly/server.ts";
import { IMPORTED_FILE } from "./files.ts";

/** What came from packages, and the features haven't looked at since. */
interface Imported {
  brands: string[];
  /** Relative to the data directory. */
  files: string[];
}

export function readImported(dataDir: string): Imported {
  const text = readTextFile(join(dataDir, IMPORTED_FILE));
  return { brands: [], files: [], ...(JSON.parse(text ?? "{}") as Partial<Imported>) };
}

export function noteImported(dataDir: string, { brands, files }: Imported): void {
  const known = readImported(dataDir);
  writeJsonFile(join(dataDir, IMPORTED_FILE), {
    brands: [...new Set([...known.brands, ...brands])],
    files: [...new Set([...known.files, ...files])],
  });
}

/** Before the server listens. A failure ends the start: going on could send something a second time. */
export async function runAfterImport(server: Server): Promise<void> {
  const { brands, files } = readImported(server.directory);
  if (brands.length === 0) return;
  for (const id of server.brands.ids().filter((known) => brands.includes(known))) {
    for (const feature of server.features) await feature.afterImport?.(server.brands.forWorkspace(id), files);
  }
  rmSync(join(server.directory, IMPORTED_FILE));
}
