import { existsSync, readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { isSealedStoreFile, openStore } from "@plenvaro/core";
import type { Feature } from "../../assembly/feature.ts";
import { declaredFiles } from "../../assembly/files.ts";
import { ASSEMBLY, BRANDS_DIRECTORY } from "../../assembly/own-files.ts";

export interface KeyChange {
  from: Uint8Array;
  to: Uint8Array;
}

/** Every store that exists, by the directory and not by the brands in use: most of them aren't open. */
export function storePathsIn(dataDir: string, features: readonly Feature[]): string[] {
  const { ofServer, ofBrand } = declaredFiles([ASSEMBLY, ...features]);
  const brands = join(dataDir, BRANDS_DIRECTORY);
  const brandDirectories = [dataDir, ...(existsSync(brands) ? readdirSync(brands) : []).map((id) => join(brands, id))];
  const storesIn = (directory: string, declared: typeof ofBrand): string[] =>
    [...declared].filter(([, { migrations }]) => migrations).map(([file]) => join(directory, file));
  const paths = [storesIn(dataDir, ofServer), ...brandDirectories.map((directory) => storesIn(directory, ofBrand))];
  return paths.flat().filter((path) => existsSync(path));
}

/** For a store that this process hasn't open. One under any other key stays as it is, and no schema is touched. */
export function resealFile(path: string, { from, to }: KeyChange): void {
  if (!isSealedStoreFile(path, from)) return;
  const store = openStore(basename(path), [], { dbPath: path, atRestKey: from, fullSync: true });
  try {
    store.rekey(to);
  } finally {
    store.close();
  }
}

export function hexOf(key: Uint8Array): string {
  return Buffer.from(key).toString("hex");
}
