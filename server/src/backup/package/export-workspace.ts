import { mkdir, rename, rm, stat, statfs } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type { Clock } from "@plenvaro/core";
import { messageOf } from "@quorvane-ai/kiv-error";
import { syncDirectory } from "@quorvane-ai/kiv-util-fs";
import type { Feature } from "../../assembly/feature.ts";
import type { Environment } from "../../assembly/server.ts";
import { BackupError } from "../backup-error.ts";
import { filesOf } from "../directory/classes.ts";
import { backupDirOf, blobDirOf, makeStaging } from "../directory/layout.ts";
import { addBrandBlobs, planBackup, planBrandCopy, type CopyPlan, type CopySource } from "./copy-plan.ts";
import type { Manifest } from "./manifest.ts";
import { stageCopies } from "./stage-copies.ts";
import { writePackage } from "./write-package.ts";

/** A data directory, and what it takes to understand it. */
export interface DataDirectory {
  dataDir: string;
  features: readonly Pick<Feature, "files">[];
  env: Environment;
  clock: Clock;
}

export interface ExportOptions extends DataDirectory {
  workspace_id: string;
  out: string;
  release?: string;
  purpose?: "cloud";
  /** Opens the sealed cells of a cloud copy. */
  recordsKey?: Uint8Array | undefined;
  /** Writes the stores that lie elsewhere into a directory, and gives their files by name. */
  fetchStores?: (directory: string) => Promise<ReadonlyMap<string, string>>;
  freeBytes?: (directory: string) => Promise<number>;
  signal?: AbortSignal;
}

export interface ExportedPackage {
  out: string;
  bytes: number;
  manifest: Manifest;
  warnings: string[];
}

export const PARTIAL_SUFFIX = ".partial";

/** Writes a package while the server goes on working. It gets its name only when it is whole and on the disk. */
export async function exportWorkspace(options: ExportOptions): Promise<ExportedPackage> {
  const { dataDir, workspace_id, clock, release, signal } = options;
  const out = resolve(options.out);
  const partial = out + PARTIAL_SUFFIX;
  const head = { purpose: options.purpose ?? "backup", workspace_id, created_at: clock.now(), release } as const;
  try {
    await mkdir(dirname(out), { recursive: true, mode: 0o700 });
    using staging = makeStaging(dataDir);
    using fetching = makeStaging(dataDir);
    const fetched = await options.fetchStores?.(fetching.path);
    const plan = await planOf(options, { dataDir, files: filesOf(options.features), fetched });
    await assertRoom(plan, dirname(out), options.freeBytes ?? freeBytesAt);
    const entries = await stageCopies(plan.entries, staging.path, signal);
    const manifest = await writePackage({ out: partial, entries, staging: staging.path, head }, signal);
    await rename(partial, out);
    await syncDirectory(dirname(out));
    return { out, bytes: (await stat(out)).size, manifest, warnings: plan.warnings };
  } catch (error) {
    // Where the directory itself is the trouble, there is nothing to remove either.
    await rm(partial, { force: true }).catch(() => undefined);
    if (error instanceof BackupError || signal?.aborted) throw error;
    throw new BackupError("export_failed", `备份没有做成：${messageOf(error)}`, error);
  }
}

async function planOf(options: ExportOptions, source: CopySource): Promise<CopyPlan> {
  const { dataDir, env, workspace_id, recordsKey, purpose } = options;
  const blobDir = blobDirOf(env, dataDir);
  if (purpose !== "cloud") return planBackup(source, blobDir, backupDirOf(env, dataDir));
  const plan = await planBrandCopy(source, { workspace_id, recordsKey, purpose });
  await addBrandBlobs(plan, blobDir, workspace_id);
  return plan;
}

/** A backup that fills the disk would stop the server that it is meant to protect. */
async function assertRoom({ entries }: CopyPlan, directory: string, freeBytes: typeof freeBytesAt): Promise<void> {
  const needed = entries.reduce((sum, { bytes }) => sum + bytes, 0);
  const free = await freeBytes(directory);
  if (free >= needed) return;
  const megabytes = (bytes: number): number => Math.ceil(bytes / 2 ** 20);
  throw new BackupError(
    "no_space",
    `${directory} 的空间不够：备份最多要 ${megabytes(needed)} MB，只剩 ${megabytes(free)} MB。腾出空间，或用 PLENVARO_BACKUP_DIR 换一个目录。`,
  );
}

async function freeBytesAt(directory: string): Promise<number> {
  const { bavail, bsize } = await statfs(directory);
  return bavail * bsize;
}
