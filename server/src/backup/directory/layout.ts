import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { join, resolve } from "node:path";
import { BLOB_DIR_ENV } from "@plenvaro/blob/place";
import { readTextFile } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { DeclaredFiles } from "../../assembly/files.ts";
import { BLOBS_DIRECTORY, BRANDS_DIRECTORY } from "../../assembly/own-files.ts";
import type { Environment } from "../../assembly/server.ts";
import { BACKUPS_DIRECTORY, STAGING_DIRECTORY } from "../files.ts";
import { classifyTopLevel, type EntryClass } from "./classes.ts";

export interface TopLevelEntry {
  name: string;
  isDir: boolean;
  entryClass: EntryClass;
}

export function backupDirOf(env: Environment, dataDir: string): string {
  return resolve(env.PLENVARO_BACKUP_DIR?.trim() || join(dataDir, BACKUPS_DIRECTORY));
}

/** When the newest package in the backup directory was written. */
export function lastBackupAt(env: Environment, dataDir: string): string | undefined {
  const directory = backupDirOf(env, dataDir);
  const packages = existsSync(directory) ? readdirSync(directory).filter((name) => name.endsWith(".zip")) : [];
  const times = packages.map((name) => statSync(join(directory, name), { throwIfNoEntry: false })?.mtime.toISOString());
  return times
    .filter((time) => time !== undefined)
    .sort()
    .at(-1);
}

export function blobDirOf(env: Environment, dataDir: string): string {
  return resolve(env[BLOB_DIR_ENV] || join(dataDir, BLOBS_DIRECTORY));
}

/** Where the brands keep their own files, relative to the data directory. The startup brand's is "". */
export function brandPlaces(dataDir: string): string[] {
  const parent = join(dataDir, BRANDS_DIRECTORY);
  const entries = existsSync(parent) ? readdirSync(parent, { withFileTypes: true }) : [];
  return ["", ...entries.filter((entry) => entry.isDirectory()).map(({ name }) => `${BRANDS_DIRECTORY}/${name}/`)];
}

/** None where the directory doesn't exist. */
export function topLevelOf(directory: string, files: DeclaredFiles): TopLevelEntry[] {
  const entries = existsSync(directory) ? readdirSync(directory, { withFileTypes: true }) : [];
  return entries.map((entry) => {
    const { name } = entry;
    const isDir = entry.isDirectory() || (entry.isSymbolicLink() && files.has(`${name}/`));
    return { name, isDir, entryClass: classifyTopLevel(name, isDir, files) };
  });
}

/** What no feature has declared, and so no cloud copy and no moved brand would hold. */
export function undeclaredIn(dataDir: string, files: DeclaredFiles): string[] {
  return brandPlaces(dataDir).flatMap((place) =>
    topLevelOf(join(dataDir, place), files)
      .filter(({ entryClass }) => entryClass === "unclassified")
      .map(({ name, isDir }) => place + name + (isDir ? "/" : "")),
  );
}

/** A directory on the data's own disk, so that what it holds can be renamed into place. */
export function makeStaging(dataDir: string): { path: string } & Disposable {
  const parent = join(dataDir, STAGING_DIRECTORY);
  mkdirSync(parent, { recursive: true, mode: 0o700 });
  const path = mkdtempSync(join(parent, "copy-"));
  return { path, [Symbol.dispose]: () => rmSync(path, { recursive: true, force: true }) };
}

/** Whether a path from a package stays below the directory it is joined to, on every platform. */
export function isInsidePath(path: string): boolean {
  return !/[\\\0]|^[a-z]:/i.test(path) && path.split("/").every((part) => !["", ".", ".."].includes(part));
}

/** A brand's id is part of paths. */
export function isBrandId(id: string): boolean {
  return /^\w[\w~-]{0,99}$/.test(id);
}

/** Nothing for a file that is missing or holds no JSON. */
export function readJson(path: string): unknown {
  const text = readTextFile(path);
  try {
    return text === undefined ? undefined : JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    // Setting it aside is up to the feature that owns it.
    return undefined;
  }
}

export function readRecord(path: string): Record<string, unknown> | undefined {
  const json = readJson(path);
  return isRecord(json) ? json : undefined;
}

/** Sorts as text in the order of time, and is a file name everywhere. */
export function stampOf(time: string): string {
  return new Date(time).toISOString().replace(/[-:.]/g, "");
}
