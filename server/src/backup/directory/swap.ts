import { copyFileSync, existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from "node:fs";
import { open } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { readTextFile, writeJsonFile, type Clock } from "@plenvaro/core";
import { syncDirectory } from "@quorvane-ai/kiv-util-fs";
import { BLOBS_DIRECTORY } from "../../assembly/own-files.ts";
import { noteImported } from "../after-import.ts";
import { REPLACED_DIRECTORY, STAGING_DIRECTORY, SWAP_FILE } from "../files.ts";
import { isStoreName, SIDE_SUFFIXES } from "./classes.ts";
import { stampOf } from "./layout.ts";
import { walk } from "./walk.ts";

export interface Swap {
  /** A directory that is laid out as the data directory is. It is used up. */
  from: string;
  /** Relative to both. Each leaves the data directory, and comes in anew if `from` has it. */
  names: string[];
  blobDir: string;
  /** Whose records arrive. */
  brands: string[];
}

/** Its directories are relative to the data directory. */
interface Journal extends Swap {
  kept: string;
  step: "out" | "in";
}

/**
 * Replaces many files as one: once the journal is written, a start that follows a kill finishes the work before it
 * opens anything. No server runs on the directory. Gives the directory that keeps what was replaced, if anything was.
 */
export async function swapIn(dataDir: string, swap: Swap, clock: Clock): Promise<string | undefined> {
  for await (const { abs } of walk(swap.from, "")) {
    await using file = await open(abs, "r+");
    await file.sync();
  }
  // Under a name that no caller cleans up when a step fails.
  const holder = mkdtempSync(join(dataDir, STAGING_DIRECTORY, `${stampOf(clock.now())}-`));
  renameSync(swap.from, join(holder, "new"));
  const name = relative(join(dataDir, STAGING_DIRECTORY), holder);
  const kept = join(REPLACED_DIRECTORY, name);
  const journal: Journal = { ...swap, from: join(STAGING_DIRECTORY, name, "new"), kept, step: "out" };
  writeJsonFile(join(dataDir, SWAP_FILE), journal);
  await finishSwap(dataDir);
  return existsSync(join(dataDir, kept)) ? join(dataDir, kept) : undefined;
}

/** Does nothing where none was begun. Every step can be repeated. */
export async function finishSwap(dataDir: string): Promise<void> {
  const path = join(dataDir, SWAP_FILE);
  const text = readTextFile(path);
  if (text === undefined) return;
  const journal = JSON.parse(text) as Journal;
  const [from, kept] = [join(dataDir, journal.from), join(dataDir, journal.kept)];

  if (journal.step === "out") {
    // A write-ahead log that stayed behind would be applied to the new store.
    for (const name of journal.names.flatMap(withSideFiles)) move(join(dataDir, name), join(kept, name));
    writeJsonFile(path, { ...journal, step: "in" });
  }
  for (const name of journal.names) move(join(from, name), join(dataDir, name));
  // One by one, since their directory may be on another disk and may hold those of other brands.
  for await (const { rel, abs } of walk(join(from, BLOBS_DIRECTORY), "")) {
    const keptBlob = join(kept, BLOBS_DIRECTORY, rel);
    if (!existsSync(keptBlob)) move(join(journal.blobDir, rel), keptBlob);
    move(abs, join(journal.blobDir, rel));
  }
  for (const directory of new Set(journal.names.map((name) => dirname(join(dataDir, name))))) {
    if (existsSync(directory)) await syncDirectory(directory);
  }
  const files = journal.names.filter((name) => existsSync(join(dataDir, name)));
  noteImported(dataDir, { brands: journal.brands, files });
  rmSync(path);
  rmSync(dirname(from), { recursive: true, force: true });
}

function withSideFiles(name: string): string[] {
  return isStoreName(name) ? [name, ...SIDE_SUFFIXES.map((suffix) => name + suffix)] : [name];
}

/** Does nothing where there is nothing to move. */
export function move(from: string, to: string): void {
  if (!existsSync(from)) return;
  mkdirSync(dirname(to), { recursive: true, mode: 0o700 });
  try {
    renameSync(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    copyFileSync(from, `${to}.tmp`);
    renameSync(`${to}.tmp`, to);
    rmSync(from);
  }
}
