export { balancedBoundaries, hasSystemHead } from "./boundaries.ts";
export {
  type CompactCheckpointSource,
  compactCheckpointSource,
  CompactionEngine,
  type CompactionResult,
  isCompactCheckpoint,
  type ManualCompactionOptions,
} from "./engine.ts";
export { ManualCompactionError, type ManualCompactionStage, SurfaceChangedError } from "./errors.ts";
export type { RestoreContext, SummaryError } from "./events.ts";
