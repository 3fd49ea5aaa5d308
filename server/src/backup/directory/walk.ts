import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { isSideFile, isStoreName } from "./classes.ts";

export interface WalkEntry {
  /** Its path in a package. */
  rel: string;
  abs: string;
  bytes: number;
  kind: "sqlite" | "file";
}

/**
 * The files at or below `abs`, in the order of their names. It opens none, and fails on a directory that it can't
 * read. Links are not followed: `onLink` is told of each.
 */
export async function* walk(abs: string, rel: string, onLink?: (rel: string) => void): AsyncGenerator<WalkEntry> {
  const found = await unlessGone(lstat(abs));
  if (found?.isSymbolicLink()) onLink?.(rel);
  if (found?.isFile()) yield { rel, abs, bytes: found.size, kind: isStoreName(rel) ? "sqlite" : "file" };
  if (!found?.isDirectory()) return;
  const names = (await unlessGone(readdir(abs))) ?? [];
  for (const name of names.sort()) {
    if (!isSideFile(name)) yield* walk(join(abs, name), rel === "" ? name : `${rel}/${name}`, onLink);
  }
}

/** The server goes on working during a copy, and may delete what was there a moment ago. */
export async function unlessGone<Result>(reading: Promise<Result>): Promise<Result | undefined> {
  try {
    return await reading;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}
