/*
 * Packs the data into a zip before an upgrade changes it, then prunes the older packages of the
 * same kind. Stores that features keep elsewhere are fetched for it through fetchBeforeStart,
 * because no server is open yet. The result's path goes back to the gate, which keeps it in the
 * failure note.
 */
import { basename, join } from "node:path";
import type { StoppedServer } from "../../assembly/feature.ts";
import { readImported } from "../after-import.ts";
import { backupDirOf, stampOf } from "../directory/layout.ts";
import { exportWorkspace, type DataDirectory } from "../package/export-workspace.ts";
import { fetchEach } from "../package/remote-stores.ts";
import { prunePackages } from "../run-backup.ts";
import { workspaceIdOf } from "../stores/identity.ts";
import { writeBackupWarnings } from "./records.ts";

export const UPGRADE_BACKUP_KEEP = 3;

/** Begins otherwise than the owner's own backups, so that neither pruning meets the other's files. */
const UPGRADE_BACKUP = /^upgrade-[\dTZ]+-from-.+\.zip$/;

/** Gives the package's path. */
export async function takeUpgradeBackup(
  directory: DataDirectory & StoppedServer,
  previousRelease = "unknown",
): Promise<string> {
  const { dataDir, env, clock } = directory;
  const outDir = backupDirOf(env, dataDir);
  // The name has to match UPGRADE_BACKUP, or pruning would pass it over. Other characters become
  // underscores, so that a release can't add a directory to the path: `1.4.0+b 2` gives
  // `1.4.0_b_2`. An empty release gives `unknown`.
  const name = `upgrade-${stampOf(clock.now())}-from-${previousRelease.replace(/[^\w.-]/g, "_") || "unknown"}.zip`;
  // What an import has just brought is still only in its file.
  const arrived = readImported(dataDir).files;
  const { out, warnings } = await exportWorkspace({
    ...directory,
    workspace_id: workspaceIdOf(dataDir) ?? "",
    release: previousRelease,
    out: join(outDir, name),
    fetchStores: (into) =>
      fetchEach(
        directory.features,
        into,
        async (store, path, file) => !arrived.includes(file) && store.fetchBeforeStart(path, directory),
      ),
  });
  writeBackupWarnings(dataDir, warnings);
  // Pruning comes last, so that an export that throws costs none of the older packages.
  await prunePackages(outDir, (each) => UPGRADE_BACKUP.test(each), UPGRADE_BACKUP_KEEP, basename(out));
  return out;
}
