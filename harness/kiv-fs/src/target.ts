import { type Brand, brandString } from "@quorvane-ai/kiv-brand";

/** The absolute path, free of links, under which a file system reaches a file. Equal keys mean the same file. */
export type FsTargetKey = Brand<string, "FsTargetKey">;
export const FsTargetKey = (path: string): FsTargetKey => brandString(path);

/** Another one whenever the file has changed. Of use only for comparing it with another one of the same file. */
export type FsVersion = Brand<string, "FsVersion">;
export const FsVersion = (text: string): FsVersion => brandString(text);

/** What a path, as somebody wrote it, leads to. There needn't be anything yet. */
export interface FsTarget {
  readonly targetKey: FsTargetKey;
  /** The path for messages: absolute, with the links it was written with. */
  readonly displayPath: string;
}

/** "other" is a socket, a device or the like. */
export type FsEntryType = "file" | "directory" | "symlink" | "other";

export interface FsEntryInfo {
  readonly version: FsVersion;
  readonly type: FsEntryType;
  readonly size: number;
}

export interface FsDirectoryEntry extends Partial<Pick<FsEntryInfo, "version" | "size">> {
  readonly name: string;
  /** A link counts as what it leads to, and as "other" when it leads nowhere. */
  readonly type: FsEntryType;
  readonly target: FsTarget;
}
