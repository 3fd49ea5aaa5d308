import { copyFileSync, existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { openStore, writeJsonFile, type Migration } from "@plenvaro/core";
import type { DeclaredFiles } from "../../assembly/files.ts";
import { isBrandClass } from "../directory/classes.ts";
import { readJson, topLevelOf } from "../directory/layout.ts";
import { walk } from "../directory/walk.ts";
import { offThread } from "../../assembly/off-thread.ts";
import { replaceBrand, tablesOf, type RowRules } from "../stores/brand-rows.ts";
import { placeOf } from "../stores/identity.ts";
import { applySharedJson } from "../stores/shared-json.ts";
import { treatCopy, vacuumInto } from "../stores/store-copy.ts";
import { hasTable, openCopy, schemaVersionOf } from "../stores/store-file.ts";

export interface BrandMerge {
  dataDir: string;
  files: DeclaredFiles;
  workspace_id: string;
  /** One brand, as `planBrandCopy` lays it out. */
  staged: string;
  /** An empty directory. */
  into: string;
}

interface StoreMerge {
  name: string;
  migrations: readonly Migration[];
  rules: RowRules;
}

/**
 * Builds in `into` the files as they are with this brand in them, and gives their names. The data directory is only
 * read. Of shared files only the brand's own share is taken, whatever else the staged ones hold.
 */
export async function mergeBrand(merge: BrandMerge): Promise<string[]> {
  const { dataDir, files, workspace_id, staged, into } = merge;
  const place = placeOf(dataDir, workspace_id);
  const names: string[] = [];
  const stores: StoreMerge[] = [];
  for (const { name, entryClass } of topLevelOf(staged, files)) {
    const file = files.get(name);
    if (isBrandClass(entryClass)) {
      await copyTree(join(staged, name), join(into, place), name);
      names.push(place + name);
    } else if (file && entryClass === "shared-db" && file.brandRows !== false) {
      stores.push({ name, migrations: file.migrations ?? [], rules: file.brandRows });
      names.push(name);
    } else if (file && entryClass === "shared-json") {
      const json = applySharedJson(file, readJson(join(dataDir, name)), readJson(join(staged, name)), workspace_id);
      if (json === undefined) continue;
      writeJsonFile(join(into, name), json);
      names.push(name);
    }
  }
  await offThread(import.meta.url, mergeStores, { dataDir, workspace_id, staged, into, stores });
  return names;
}

export function mergeStores(merge: Omit<BrandMerge, "files"> & { stores: StoreMerge[] }): void {
  const { dataDir, workspace_id, staged, into, stores } = merge;
  for (const { name, migrations, rules } of stores) {
    const isHere = existsSync(join(dataDir, name));
    if (!isHere && migrations.length === 0) {
      vacuumInto(join(staged, name), join(into, name));
      treatCopy(join(into, name), { recordsKey: undefined, only: { workspace_id, rules } });
      continue;
    }
    if (isHere) vacuumInto(join(dataDir, name), join(into, name));
    mergeStore(into, staged, { name, migrations, rules }, workspace_id);
  }
}

/** Puts the brand's rows of the store in `staged` into the copy of that store in `into`. */
export function mergeStore(into: string, staged: string, store: StoreMerge, workspace_id: string): void {
  const { name, migrations, rules } = store;
  for (const directory of [into, staged]) bringUpToDate(directory, name, migrations);
  using target = openCopy(join(into, name));
  using source = openCopy(join(staged, name));
  if (migrations.length === 0) addMissingTables(target, source);
  replaceBrand(target, source, rules, workspace_id);
}

/** For a store that makes its tables at their first use. Preparing runs one statement, whatever the text holds. */
function addMissingTables(target: DatabaseSync, source: DatabaseSync): void {
  const find = source.prepare("SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ?");
  for (const { name } of tablesOf(source).filter((table) => !table.isVirtual && !hasTable(target, table.name))) {
    target.prepare(String(find.get(name)?.sql)).run();
  }
}

/** Migrates a copy. It leaves sealed and open cells as they are. */
export function bringUpToDate(directory: string, name: string, migrations: readonly Migration[]): void {
  if (migrations.length === 0) return;
  const dbPath = join(directory, name);
  if (schemaVersionOf(dbPath) > Math.max(...migrations.map(({ version }) => version))) {
    throw new Error(`${name} 是更新版本的 Plenvaro 写的，请先升级 Plenvaro`);
  }
  openStore(name, migrations, { dbPath }).close();
}

/** Not moved: after a kill the merge begins anew. */
async function copyTree(from: string, directory: string, name: string): Promise<void> {
  for await (const { rel, abs } of walk(from, name)) {
    mkdirSync(dirname(join(directory, rel)), { recursive: true, mode: 0o700 });
    copyFileSync(abs, join(directory, rel));
  }
}
