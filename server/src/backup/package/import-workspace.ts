import { existsSync } from "node:fs";
import { join } from "node:path";
import { IDENTITY_FILE } from "@plenvaro/api";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { DeclaredFiles } from "../../assembly/files.ts";
import { BLOBS_DIRECTORY, BRANDS_DIRECTORY } from "../../assembly/own-files.ts";
import { BackupError } from "../backup-error.ts";
import { filesOf, staysHere } from "../directory/classes.ts";
import { blobDirOf, brandPlaces, makeStaging, topLevelOf } from "../directory/layout.ts";
import { finishSwap, move, swapIn } from "../directory/swap.ts";
import type { DataDirectory } from "./export-workspace.ts";
import type { Manifest } from "./manifest.ts";
import { mergeBrand } from "./merge-brand.ts";
import { unpackVerified } from "./unpack.ts";

export interface ImportOptions extends DataDirectory {
  pkg: string;
  /** Lets a backup replace the brands that the directory has. A cloud copy needs none: it replaces only its own. */
  force?: boolean;
}

export interface ImportedPackage {
  manifest: Manifest;
  /** The directory that keeps what was replaced, if anything was. */
  replaced: string | undefined;
}

/** All or nothing, and nothing before the whole package has been verified. The caller holds the directory's lock. */
export async function importWorkspace(options: ImportOptions): Promise<ImportedPackage> {
  const { pkg, dataDir, env, clock, force = false } = options;
  const files = filesOf(options.features);
  await finishSwap(dataDir);
  using unpacked = makeStaging(dataDir);
  const manifest = await unpackVerified(pkg, unpacked.path);
  const swap = { blobDir: blobDirOf(env, dataDir), brands: manifest.brands.map(({ id }) => id) };
  const hasData = existsSync(join(dataDir, IDENTITY_FILE));

  if (hasData && manifest.purpose === "cloud") {
    using merged = makeStaging(dataDir);
    const names = await mergeCloudCopy(manifest, { dataDir, files, staged: unpacked.path, into: merged.path });
    return { manifest, replaced: await swapIn(dataDir, { ...swap, from: merged.path, names }, clock) };
  }
  if (hasData && !force) {
    throw new BackupError(
      "directory_not_empty",
      `数据目录 ${dataDir} 里已经有数据。要用这个备份换掉它，加上 --force。`,
    );
  }
  const names = namesOfRestore(dataDir, unpacked.path, files);
  return { manifest, replaced: await swapIn(dataDir, { ...swap, from: unpacked.path, names }, clock) };
}

/** Whether a package would be taken, without taking it. It is unpacked below `dataDir`, where a server may run. */
export async function verifyPackage(pkg: string, dataDir: string): Promise<Manifest> {
  using unpacked = makeStaging(dataDir);
  return await unpackVerified(pkg, unpacked.path);
}

async function mergeCloudCopy(
  { workspace_id, brands }: Manifest,
  places: { dataDir: string; files: DeclaredFiles; staged: string; into: string },
): Promise<string[]> {
  try {
    if (brands.length !== 1 || brands[0]?.id !== workspace_id) throw new Error("云端副本里必须正好是它自己那一个品牌");
    const names = await mergeBrand({ ...places, workspace_id });
    move(join(places.staged, BLOBS_DIRECTORY), join(places.into, BLOBS_DIRECTORY));
    return names;
  } catch (error) {
    throw new BackupError("import_failed", `没有导入，数据没有动：${messageOf(error)}`, error);
  }
}

/**
 * What the package brings, and what the server has made since: a newer store would not fit the older ones. Whatever
 * belongs to this machine stays, even if a package names it.
 */
function namesOfRestore(dataDir: string, unpacked: string, files: DeclaredFiles): string[] {
  const namesIn = (directory: string) =>
    brandPlaces(directory).flatMap((place) =>
      topLevelOf(join(directory, place), files)
        .filter(({ name, entryClass }) => !staysHere(entryClass) && !isOfMachine(name, files))
        .filter(({ entryClass }) => directory === unpacked || entryClass !== "unclassified")
        .map(({ name }) => place + name),
    );
  const names = new Set([...namesIn(dataDir), ...namesIn(unpacked)]);
  return [...names.difference(new Set([BRANDS_DIRECTORY, BLOBS_DIRECTORY]))];
}

/** Also as a directory in place of a file, or in another case, which some file systems take for the same name. */
function isOfMachine(name: string, files: DeclaredFiles): boolean {
  const lower = name.toLowerCase();
  return [lower, `${lower}/`].some((declared) => files.get(declared)?.of === "machine");
}
