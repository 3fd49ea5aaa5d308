import type { FsVersion } from "./target.ts";

/** What has to hold for a file that is about to be written whole. */
export type FsWriteExpectation =
  | { readonly kind: "createIfAbsent" }
  | { readonly kind: "replaceIfVersion"; readonly version: FsVersion };

/** What has to hold for a file that is about to be edited, patched or deleted. */
export interface FsVersionExpectation {
  readonly version: FsVersion;
}

export interface FsLiteralEdit {
  readonly oldString: string;
  readonly newString: string;
  /** Without it, more than one occurrence of the old text refuses the edit. */
  readonly replaceAll: boolean;
}

/** Texts before and after have LF as their only line ending, whatever the file has. */
export interface FsWriteResult {
  readonly operation: "create" | "update";
  readonly version: FsVersion;
  /** Null when there was no file, or none that can be compared: too large, or not text. */
  readonly before: string | null;
  readonly after: string;
}

export interface FsEditResult {
  readonly version: FsVersion;
  readonly before: string;
  readonly after: string;
}

export interface FsDeleteResult {
  /** Null when the file couldn't be compared: too large, or not text. */
  readonly before: string | null;
}
