import { basename, join } from "node:path";
import { backupDirOf, stampOf } from "../directory/layout.ts";
import { exportWorkspace, type DataDirectory } from "../package/export-workspace.ts";
import { prunePackages } from "../run-backup.ts";
import { workspaceIdOf } from "../stores/identity.ts";
import { writeBackupWarnings } from "./records.ts";

export const UPGRADE_BACKUP_KEEP = 3;

/** Begins otherwise than the owner's own backups, so that neither pruning meets the other's files. */
const UPGRADE_BACKUP = /^upgrade-[\dTZ]+-from-.+\.zip$/;

/** Gives the package's path. */
export async function takeUpgradeBackup(directory: DataDirectory, previousRelease = "unknown"): Promise<string> {
  const { dataDir, env, clock } = directory;
  const outDir = backupDirOf(env, dataDir);
  const name = `upgrade-${stampOf(clock.now())}-from-${previousRelease.replace(/[^\w.-]/g, "_") || "unknown"}.zip`;
  const { out, warnings } = await exportWorkspace({
    ...directory,
    workspace_id: workspaceIdOf(dataDir) ?? "",
    release: previousRelease,
    out: join(outDir, name),
  });
  writeBackupWarnings(dataDir, warnings);
  await prunePackages(outDir, (each) => UPGRADE_BACKUP.test(each), UPGRADE_BACKUP_KEEP, basename(out));
  return out;
}
