export const BACKUPS_DIRECTORY = "backups";
/** Copies that are being made or unpacked. Every start empties it. */
export const STAGING_DIRECTORY = "staging";
/** What imports have replaced, one directory for each. Only a person deletes it. */
export const REPLACED_DIRECTORY = "replaced";
export const SWAP_FILE = "import-swap.json";
export const IMPORTED_FILE = "imported.json";

// The desktop shell reads or writes these.
export const RESTORE_REQUEST_FILE = "restore-request.json";
export const UPGRADE_STATE_FILE = "upgrade-state.json";
export const UPGRADE_FAILURE_FILE = "upgrade-failure.json";
export const UPGRADE_BACKUP_WARNING_FILE = "upgrade-backup-warning.json";
