export {
  type StorageBackend,
  storageBackendServiceKey,
  type StorageUnit,
  UNIT_NAME_RE,
  type UnitChange,
  type UnitDescriptor,
  type UnitLayout,
} from "./backend.ts";
export { StorageError, type StorageErrorCode } from "./storage-error.ts";
export { Storage, Storage as default, type StorageFacilities } from "./storage.ts";
