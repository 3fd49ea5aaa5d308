// Whole packages, for the program and for copies in the cloud.
export { BackupError } from "./backup-error.ts";
export { exportSourceOf } from "./backup-port.ts";
export { backupDirOf } from "./directory/layout.ts";
export { type DataDirectory, type ExportedPackage, exportWorkspace } from "./package/export-workspace.ts";
export { importWorkspace, verifyPackage } from "./package/import-workspace.ts";
export type { Manifest } from "./package/manifest.ts";
export { prunePackages } from "./run-backup.ts";

// The pieces with which one brand is taken out of a data directory and put into another.
export { classifyTopLevel, filesOf, isBrandClass, isStoreName } from "./directory/classes.ts";
export {
  blobDirOf,
  isBrandId,
  isInsidePath,
  makeStaging,
  stampOf,
  topLevelOf,
  undeclaredIn,
} from "./directory/layout.ts";
export { move, swapIn } from "./directory/swap.ts";
export { walk } from "./directory/walk.ts";
export { offThread } from "../assembly/off-thread.ts";
export { planBrandCopy, type PlannedFile } from "./package/copy-plan.ts";
export { bringUpToDate, mergeBrand } from "./package/merge-brand.ts";
export { fetchStores } from "./package/remote-stores.ts";
export { stageCopies } from "./package/stage-copies.ts";
export {
  brandRowsOf,
  indexContentOf,
  type RowRules,
  type SharedTable,
  sharedTablesOf,
  tablesOf,
} from "./stores/brand-rows.ts";
export { placeOf } from "./stores/identity.ts";
export { openCopy, quoted, readStore, readTable, validSqlite } from "./stores/store-file.ts";
export { brandsIn, verifyImported } from "./stores/summaries.ts";
export { compareVersions } from "./upgrade/compare-versions.ts";
