export { type LoadedSession, readColdSessionLog } from "./cold-read.ts";
export { Config, type SessionQueryConfig } from "./config.ts";
export {
  analyzeEventLog,
  currentSurfaceEvents,
  type EventLogAnalysis,
  type EventRecord,
  type EventTrace,
  type SurfaceClass,
  traceEvent,
} from "./event-trace.ts";
export { buildDescendants, type DescendantNode, type SessionLineage } from "./lineage.ts";
export type { ObserveOptions } from "./observation-reader.ts";
export { SessionQueryError, type SessionQueryErrorCode } from "./query-error.ts";
export type { SettledRead } from "./session-corpus.ts";
export {
  materializeSessionResultFilters,
  type Range,
  sessionPredicate,
  type SessionResultFilter,
  validateRange,
} from "./session-filters.ts";
export type { SessionObservation } from "./session-observation.ts";
export {
  type EventRequest,
  type EventWindow,
  type EventWindowRequest,
  type SessionReading,
  SessionQueryEngine,
  SessionQueryEngine as default,
  type SurfaceReading,
  type TitleReading,
} from "./session-query-engine.ts";
export { assertSessionHeadersCompatible, type SessionRecord } from "./session-record.ts";
