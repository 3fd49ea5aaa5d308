import { defineFeature, type Feature } from "../assembly/feature.ts";
import { storage } from "../storage/feature.ts";
import { lastBackupAt } from "./directory/layout.ts";
import * as names from "./files.ts";

// For the program, whose start runs them around the building of the server.
export { runAfterImport } from "./after-import.ts";
export { requestRestore, settleRestores } from "./restore-request.ts";
export { throughUpgradeGate } from "./upgrade/gate.ts";

/** Packages of the whole data directory. What they hold follows from the `files` of all features. */
export const backup: Feature<undefined, undefined> = defineFeature({
  name: "backup",
  files: {
    [`${names.BACKUPS_DIRECTORY}/`]: { of: "machine" },
    [`${names.STAGING_DIRECTORY}/`]: { of: "machine" },
    [`${names.REPLACED_DIRECTORY}/`]: { of: "machine" },
    [names.SWAP_FILE]: { of: "machine" },
    [names.RESTORE_REQUEST_FILE]: { of: "machine" },
    [names.UPGRADE_FAILURE_FILE]: { of: "machine" },
    [names.UPGRADE_BACKUP_WARNING_FILE]: { of: "machine" },
    [names.IMPORTED_FILE]: { of: "machine" },
    // It tells which release wrote the data, so it is restored with it.
    [names.UPGRADE_STATE_FILE]: { of: "shared" },
  },
  start(server): undefined {
    server.shared(storage).lastBackupAt = () => lastBackupAt(server.env, server.directory);
  },
  afterImport: async ({ server }) => (await import("./package/remote-stores.ts")).forwardImported(server),
  paths: ["/v1/backup"],
  async routes(_moduleOf, server) {
    const { backupRoutes } = await import("@plenvaro/api/routes/upkeep/backup");
    const { createBackupPort } = await import("./backup-port.ts");
    return backupRoutes(createBackupPort(server));
  },
});
