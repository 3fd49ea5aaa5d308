export { openPostgresDriver, PostgresDriver } from "./postgres-driver.ts";
export { columnsQuery, jsonEntries, jsonExtract, upsert } from "./sql-dialect.ts";
export { dialectRules, translateSql, translateStatement } from "./sql-translation.ts";
export { boolValue, toBool, toBytes, toNumber } from "./sql-values.ts";
export { describeUrl, dialectOf, openDriver } from "./storage-url.ts";
export { runSyncDbContract, SYNC_DB_CONTRACT } from "./sync-db-contract.ts";
export { unsealCopy } from "./unseal-copy.ts";
