export {
  asRangeArray,
  fieldCeiling,
  grantsFor,
  maxGrantSensitivity,
  rangeCovers,
  READ_OPS,
  WRITE_OPS,
  type AccessEnvelope,
  type Actor,
  type Grant,
  type RangeRef,
} from "./access.ts";
export { accessCondition, type Condition } from "./access-condition.ts";
export {
  collectionDdl,
  defineCollection,
  type Collection,
  type CollectionDefinition,
  type FieldDefinition,
} from "./collection.ts";
export { DataError, type DataErrorCode } from "./data-error.ts";
export { DATA_KEY_ENV, parseDataKey } from "./data-key.ts";
export { decryptValue, encryptValue, ERASED, type EncryptedValue } from "./encrypted-value.ts";
export { compilePolicies, type Enforcer, PolicyGate, type PolicyRule } from "./policy-gate.ts";
export type { RecordChanges } from "./record-changes.ts";
export { isSensitivity, sensAtMost, SENSITIVITIES, type Sensitivity, sensitivityRank } from "./sensitivity.ts";
export { type ListOptions, SqlDataStore, type SqlDataStoreOptions } from "./sql-data-store.ts";
export { SqliteDataStore, type SqliteDataStoreOptions } from "./sqlite-data-store.ts";
export { SqlSubjectKeyring } from "./sql-subject-keyring.ts";
export { subjectOf } from "./stored-fields.ts";
export type { DataRecord, RecordEnvelope } from "./stored-row.ts";
export type { KeyringOptions, Tombstone } from "./subject-keys.ts";
export { SubjectKeyring, type Keyring } from "./subject-keyring.ts";
