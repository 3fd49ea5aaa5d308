// Every start of the server loads what this file exports, other than types. What it doesn't need has an export of its
// own.
export {
  type Ciphertext,
  decodeKey,
  decryptBytes,
  encryptBytes,
  IV_LENGTH,
  openBytes,
  sealBytes,
  TAG_LENGTH,
} from "./aes-gcm.ts";
export { type Clock, systemClock } from "./clock.ts";
export { compactDatabase } from "./compaction.ts";
export { imageMimeOf } from "./image-mime.ts";
export {
  type JsonFile,
  type JsonFileForm,
  type JsonFileOptions,
  openJsonFile,
  readTextFile,
  writeJsonFile,
} from "./json-file.ts";
export { migrate, migrateSync, type Migration, type MigrationOptions, schemaVersion } from "./migrations.ts";
export type { PostgresDriverOptions } from "./postgres-driver.ts";
export type { PublicHostOptions, PublicHostVerdict, RealAddressOptions } from "./public-host.ts";
export { type AtRestState, KEYCHECK_AAD, RecordsSealer, type SealerOptions } from "./records-sealer.ts";
export { SEALED_KEY, SEP, type RowId } from "./sealed-cells.ts";
export { isSealedStoreFile } from "./sealed-file.ts";
export { RECORDS_SEALED_SPECS, type SealedTable } from "./sealed-tables.ts";
export { openRecordText, RECORDS_SEALED_PREFIX, sealRecordText } from "./sealed-text.ts";
export type { SqlDialect, SqlDriver, SqlExecutor, SqlParameter, SqlRow, SqlStatement, SqlValue } from "./sql-driver.ts";
export { placesFor } from "./sql-text.ts";
export { SqlDriverError, type SqlErrorCode } from "./sql-error.ts";
export { openSqliteDriver, SqliteDriver, type SqliteDriverOptions, type SqliteStatement } from "./sqlite-driver.ts";
export type { DriverOptions } from "./storage-url.ts";
export { openStore, Store, type StoreOptions } from "./store.ts";
export type { FilterColumns, RecordFilter, StoredRecords } from "./stored-records.ts";
export type { SyncDbCase } from "./sync-db-contract.ts";
export { syncDbFromSqliteConnection, type SyncDb, type SyncStatement } from "./sync-db.ts";
