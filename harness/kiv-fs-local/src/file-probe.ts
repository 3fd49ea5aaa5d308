import type { BigIntStats } from "node:fs";
import { lstat, stat } from "node:fs/promises";
import { type FsEntryInfo, type FsEntryType, FsVersion } from "@quorvane-ai/kiv-fs";
import { isMissing } from "./failures.ts";

/** What `stat` says of an entry. */
export interface FileProbe extends FsEntryInfo {
  /** Like the version, but unchanged by a rename or a new hard link. */
  readonly contentKey: string;
  readonly mode: number;
  readonly uid: number;
  readonly gid: number;
}

/** Looks at what stands at a path now; nothing when there is no entry. */
export async function probe(path: string, look: "follow" | "itself" = "follow"): Promise<FileProbe | undefined> {
  try {
    return probeOf(await (look === "follow" ? stat(path, { bigint: true }) : lstat(path, { bigint: true })));
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export function probeOf(stats: BigIntStats): FileProbe {
  const { dev, ino, size, mtimeNs, ctimeNs } = stats;
  const contentKey = [dev, ino, size, mtimeNs].join("-");
  return {
    contentKey,
    // The ctime reveals writers that set the mtime back.
    version: FsVersion(`${contentKey}-${ctimeNs}`),
    type: entryTypeOf(stats),
    size: Number(stats.size),
    mode: Number(stats.mode) & 0o7777,
    uid: Number(stats.uid),
    gid: Number(stats.gid),
  };
}

function entryTypeOf(entry: BigIntStats): FsEntryType {
  if (entry.isFile()) return "file";
  if (entry.isDirectory()) return "directory";
  return entry.isSymbolicLink() ? "symlink" : "other";
}
