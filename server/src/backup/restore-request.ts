import { existsSync, rmSync } from "node:fs";
import { join, resolve } from "node:path";
import { writeJsonFile, type Clock } from "@plenvaro/core";
import type { Report } from "../assembly/server.ts";
import { readRecord } from "./directory/layout.ts";
import { RESTORE_REQUEST_FILE, STAGING_DIRECTORY, SWAP_FILE } from "./files.ts";
import type { DataDirectory } from "./package/export-workspace.ts";

/** For the desktop shell, which can't restore while its server runs: the next start does. */
export function requestRestore({ dataDir, backup, clock }: { dataDir: string; backup: string; clock: Clock }): void {
  writeJsonFile(join(dataDir, RESTORE_REQUEST_FILE), { backup: resolve(backup), at: clock.now() });
}

/** Before anything is opened: finishes an import that a kill cut off, and carries out a request to restore. */
export async function settleRestores(directory: DataDirectory, report: Report): Promise<void> {
  const { dataDir } = directory;
  if (existsSync(join(dataDir, SWAP_FILE))) await (await import("./directory/swap.ts")).finishSwap(dataDir);
  rmSync(join(dataDir, STAGING_DIRECTORY), { recursive: true, force: true });

  const path = join(dataDir, RESTORE_REQUEST_FILE);
  if (!existsSync(path)) return;
  try {
    const pkg = readRecord(path)?.backup;
    if (typeof pkg !== "string") throw new Error(`${RESTORE_REQUEST_FILE} names no backup`);
    const { importWorkspace } = await import("./package/import-workspace.ts");
    await importWorkspace({ ...directory, pkg, force: true });
  } catch (error) {
    if (existsSync(join(dataDir, SWAP_FILE))) throw error;
    report("the backup was not restored, and the data is as it was", error);
  }
  // Also after a failure: carried out at some later start, it would undo the work done meanwhile.
  rmSync(path);
}
