export { type Compression, generationLogFilename, logSuffix, parseGenerationLogFilename } from "./generation-name.ts";
export { SessionLayoutError } from "./log-errors.ts";
export { encodeSegment, projectKey } from "./log-path.ts";
export { JsonlSessionPersistence, JsonlSessionPersistence as default } from "./session-persistence.ts";
export type { StoredLogState } from "./stored-log.ts";
