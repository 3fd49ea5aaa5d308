/*
 * Readies planned entries for packing. An entry with `text` is written out as a file, a SQLite
 * store is copied and then treated where its plan asks for it, and other files stay where they
 * are. The list keeps its order and length, and `abs` points to the copy wherever one was made.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { messageOf } from "@quorvane-ai/kiv-error";
import { offThread } from "../../assembly/off-thread.ts";
import { treatCopy, vacuumInto } from "../stores/store-copy.ts";
import type { PlannedFile } from "./copy-plan.ts";

const NOT_A_DATABASE = 26;

/** Makes the copies of stores and the shares of files in `staging`. Gives the entries with where they lie now. */
export function stageCopies(entries: PlannedFile[], staging: string, signal?: AbortSignal): Promise<PlannedFile[]> {
  return offThread(import.meta.url, stageCopiesNow, { entries, staging }, signal);
}

export function stageCopiesNow({ entries, staging }: { entries: PlannedFile[]; staging: string }): PlannedFile[] {
  return entries.map((entry) => {
    const abs = join(staging, entry.rel);
    if (entry.text === undefined) return entry.kind === "sqlite" ? copyStore(entry, abs) : entry;
    writeFileSync(abs, entry.text, { mode: 0o600 });
    return { ...entry, abs };
  });
}

function copyStore(entry: PlannedFile, abs: string): PlannedFile {
  try {
    vacuumInto(entry.abs, abs);
    if (entry.treatment) treatCopy(abs, entry.treatment);
    return { ...entry, abs };
  } catch (error) {
    // A file of these two classes has to be a database, so a failed copy stops the whole staging.
    // Other files that SQLite can't read as a database go on as plain files, with `abs` still at
    // the original.
    const isDeclaredStore = entry.entryClass === "shared-db" || entry.entryClass === "brand-sqlite";
    // Anybody's attachment may end with ".db".
    if (!isDeclaredStore && (error as { errcode?: number }).errcode === NOT_A_DATABASE)
      return { ...entry, kind: "file" };
    throw new Error(`复制不了 ${entry.abs}（${messageOf(error)}）`, { cause: error });
  }
}
