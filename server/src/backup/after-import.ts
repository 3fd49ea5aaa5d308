import { rmSync } from "node:fs";
import { join } from "node:path";
import { readTextFile, writeJsonFile } from "@plenvaro/core";
import type { Server } from "../assembly/server.ts";
import { IMPORTED_FILE } from "./files.ts";

/** The brands whose records came from a package, and whose features haven't looked at them since. */
export function importedBrands(dataDir: string): string[] {
  const text = readTextFile(join(dataDir, IMPORTED_FILE));
  return text === undefined ? [] : (JSON.parse(text) as { brands: string[] }).brands;
}

export function noteImported(dataDir: string, brands: readonly string[]): void {
  writeJsonFile(join(dataDir, IMPORTED_FILE), { brands: [...new Set([...importedBrands(dataDir), ...brands])] });
}

/** Before the server listens. A failure ends the start: going on could send something a second time. */
export async function runAfterImport(server: Server): Promise<void> {
  const imported = importedBrands(server.directory);
  if (imported.length === 0) return;
  for (const id of server.brands.ids().filter((known) => imported.includes(known))) {
    for (const feature of server.features) await feature.afterImport?.(server.brands.forWorkspace(id));
  }
  rmSync(join(server.directory, IMPORTED_FILE));
}
