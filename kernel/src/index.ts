export { type ChainVerdict, verifyRows } from "./event-chain.ts";
export { EVENT_LOG_MIGRATIONS, type EventLogOptions, SqliteEventLog } from "./event-log.ts";
export { buildReadQuery, type EventFilter, type EventQuery } from "./event-query.ts";
export {
  assertEventInput,
  buildEnvelope,
  EVENT_COLUMNS,
  EVENT_SCHEMA_VERSION,
  eventHash,
  type EventRow,
  type EventStamp,
  insertParams,
  requireText,
  toEnvelope,
} from "./event-row.ts";
export { FixedClock } from "./fixed-clock.ts";
export { createHalt, type Halt, type HaltOptions, type HaltState, type HaltSwitch } from "./halt.ts";
export {
  HALT_SCOPES,
  type HaltScope,
  isDamagedHaltFile,
  isHalted,
  parseHaltEnv,
  parseHaltFile,
} from "./halt-scopes.ts";
export { greetings, type HelloConfig, helloModule, type ModuleContext } from "./hello-module.ts";
export { invalidInput, KernelError, type KernelErrorOptions } from "./kernel-error.ts";
export { mergeEventLogs, type ReadableEventLog } from "./merge-event-logs.ts";
export { checkShape, checkTrust, checkVersions, contractsOf, type TrustRules } from "./module-checks.ts";
export { type ModuleEntry, readManifest } from "./module-manifest.ts";
export { type ModuleHealth, ModuleRegistry, type ModuleRegistryOptions } from "./module-registry.ts";
export { createUlidFactory, encodeTime } from "./ulid.ts";
