export type { CheckpointRow, ProjectionCheckpoint } from "./checkpoint.ts";
export type { ProjectionDefinition, ProjectionWire, ValueSchema } from "./definition.ts";
export type { ProjectionHandle, ProjectionRegistration } from "./registration.ts";
export {
  type ProjectionKeys,
  type ProjectionListener,
  SessionProjectionRegistry,
  SessionProjectionRegistry as default,
} from "./registry.ts";
export type { ProjectionSnapshot, ProjectionViews } from "./snapshot.ts";
