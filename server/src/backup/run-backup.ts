import { readdir, rm } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { stampOf } from "./directory/layout.ts";
import { unlessGone } from "./directory/walk.ts";
import { exportWorkspace, PARTIAL_SUFFIX, type ExportOptions } from "./package/export-workspace.ts";

export const DEFAULT_BACKUP_KEEP = 7;

export interface BackupInput extends Omit<ExportOptions, "out" | "purpose" | "recordsKey"> {
  outDir: string;
  keep?: number | undefined;
}

export interface BackupResult {
  out: string;
  bytes: number;
  /** The new package among them. */
  kept: number;
  pruned: string[];
  events: number;
  brands: number;
  warnings: string[];
}

/** One at a time for a directory. An export that fails prunes nothing. */
export async function runBackup({ keep = DEFAULT_BACKUP_KEEP, ...input }: BackupInput): Promise<BackupResult> {
  const outDir = resolve(input.outDir);
  const prefix = `plenvaro-${input.workspace_id}-`;
  const path = join(outDir, `${prefix}${stampOf(input.clock.now())}.zip`);
  const { out, bytes, manifest, warnings } = await exportWorkspace({ ...input, out: path });
  const isOurs = (name: string): boolean => name.startsWith(prefix) && /^[\dTZ]+\.zip$/.test(name.slice(prefix.length));
  const { kept, pruned } = await prunePackages(outDir, isOurs, keep, basename(out));
  return { out, bytes, kept, pruned, events: manifest.chain.count, brands: manifest.brands.length, warnings };
}

/**
 * Keeps the last names of one series, at least one, and removes what a killed export left of it. `newest` stays even
 * if its name sorts first, as after the clock was set back.
 */
export async function prunePackages(
  directory: string,
  isOfSeries: (name: string) => boolean,
  keep: number,
  newest: string,
): Promise<{ kept: number; pruned: string[] }> {
  const names = (await unlessGone(readdir(directory))) ?? [];
  const older = names.filter((name) => name !== newest && isOfSeries(name)).sort();
  const pruned = older.slice(0, Math.max(0, older.length - Math.max(0, keep - 1)));
  const partial = names.filter((name) => name.endsWith(PARTIAL_SUFFIX) && isOfSeries(basename(name, PARTIAL_SUFFIX)));
  for (const name of [...pruned, ...partial]) await rm(join(directory, name), { force: true });
  return { kept: older.length - pruned.length + 1, pruned };
}
