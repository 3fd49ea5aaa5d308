import type { Feature, FeatureFile } from "../../assembly/feature.ts";
import type { DeclaredFiles } from "../../assembly/files.ts";
import { ASSEMBLY } from "../../assembly/own-files.ts";

export type EntryClass =
  | "ignore"
  | "brand-dir"
  | "brand-media-dir"
  | "browser-profile"
  | "machine"
  | "brand-sqlite"
  | "brand-json"
  | "shared-dir"
  | "shared-db"
  | "shared-json"
  | "unclassified";

/** What SQLite keeps beside a store. */
export const SIDE_SUFFIXES = ["-wal", "-shm", "-journal"];
const SIDE_FILE = /\.(?:sqlite|db)-(?:wal|shm|journal)$/;
/** A file that was set aside as damaged, and one that a write hasn't put in its place yet. */
const LEFTOVER = /\.damaged-\d+$|\.tmp$/;

/** All that a server with these features keeps in its data directory, by name. */
export function filesOf(features: readonly Pick<Feature, "files">[]): DeclaredFiles {
  return new Map([ASSEMBLY, ...features].flatMap(({ files = {} }) => Object.entries(files)));
}

export function declarationOf(name: string, isDir: boolean, files: DeclaredFiles): FeatureFile | undefined {
  return files.get(isDir ? `${name}/` : name);
}

/** For an entry of the data directory, or of a further brand's directory. */
export function classifyTopLevel(name: string, isDir: boolean, files: DeclaredFiles): EntryClass {
  if (isSideFile(name) || LEFTOVER.test(name) || name === ".review-ready") return "ignore";
  const declared = declarationOf(name, isDir, files);
  if (!declared) return "unclassified";
  const { of, holds } = declared;
  if (holds === "browser-profile") return holds;
  if (of === "machine") return of;
  if (isDir) return of === "shared" ? "shared-dir" : holds === "media" ? "brand-media-dir" : "brand-dir";
  if (isStoreName(name)) return of === "shared" ? "shared-db" : "brand-sqlite";
  return of === "shared" ? "shared-json" : "brand-json";
}

export function isBrandClass(entryClass: EntryClass): boolean {
  return entryClass.startsWith("brand-");
}

/** Whether no copy holds it, and no import touches it. */
export function staysHere(entryClass: EntryClass): boolean {
  return entryClass === "ignore" || entryClass === "machine" || entryClass === "browser-profile";
}

export function isSideFile(name: string): boolean {
  return SIDE_FILE.test(name) || name === ".DS_Store";
}

export function isStoreName(name: string): boolean {
  return /\.(?:sqlite|db)$/.test(name);
}
