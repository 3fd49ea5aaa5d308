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
export { clearDohCache, DOH_ENDPOINTS, dohAnswerAddresses, dohLookup } from "./doh.ts";
export { imageMimeOf } from "./image-mime.ts";
export { ipv6Hextets } from "./ip-address.ts";
export {
  type JsonFile,
  type JsonFileForm,
  type JsonFileOptions,
  openJsonFile,
  readTextFile,
  writeJsonFile,
} from "./json-file.ts";
export { migrate, migrateSync, type Migration, type MigrationOptions, schemaVersion } from "./migrations.ts";
export {
  ontology,
  type OntologyAction,
  type OntologyObject,
  type OntologyRegistry,
  OntologyUnavailableError,
  toolGroup,
  type ToolGroup,
} from "./ontology.ts";
export { openPostgresDriver, PostgresDriver, type PostgresDriverOptions } from "./postgres-driver.ts";
export { allFakeIp, isFakeIpAddress, isPrivateAddress } from "./private-address.ts";
export { createPublicConnector, HostRefusedError } from "./public-connector.ts";
export {
  checkPublicHost,
  FAKE_IP_BLOCKED_NOTE,
  fakeIpVerdict,
  isLocalOrInternalHostname,
  PRIVATE_HOST_NOTE,
  type PublicHostOptions,
  type PublicHostVerdict,
  type RealAddressOptions,
} from "./public-host.ts";
export { type AtRestState, KEYCHECK_AAD, RecordsSealer, type SealerOptions } from "./records-sealer.ts";
export { SEALED_KEY, SEP, type RowId } from "./sealed-cells.ts";
export { isSealedStoreFile } from "./sealed-file.ts";
export { RECORDS_SEALED_SPECS, type SealedTable } from "./sealed-tables.ts";
export { openRecordText, RECORDS_SEALED_PREFIX, sealRecordText } from "./sealed-text.ts";
export { columnsQuery, jsonEntries, jsonExtract, upsert } from "./sql-dialect.ts";
export type { SqlDialect, SqlDriver, SqlExecutor, SqlParameter, SqlRow, SqlStatement, SqlValue } from "./sql-driver.ts";
export { placesFor } from "./sql-text.ts";
export { SqlDriverError, type SqlErrorCode } from "./sql-error.ts";
export { dialectRules, translateSql, translateStatement } from "./sql-translation.ts";
export { boolValue, toBool, toBytes, toNumber } from "./sql-values.ts";
export { openSqliteDriver, SqliteDriver, type SqliteDriverOptions, type SqliteStatement } from "./sqlite-driver.ts";
export { describeUrl, dialectOf, type DriverOptions, openDriver } from "./storage-url.ts";
export { openStore, Store, type StoreOptions } from "./store.ts";
export type { FilterColumns, RecordFilter, StoredRecords } from "./stored-records.ts";
export { runSyncDbContract, SYNC_DB_CONTRACT, type SyncDbCase } from "./sync-db-contract.ts";
export { syncDbFromSqliteConnection, type SyncDb, type SyncStatement } from "./sync-db.ts";
export { unsealCopy } from "./unseal-copy.ts";
