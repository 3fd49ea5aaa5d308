export type { IdleSweep } from "./matters/archiving.ts";
export type { MatterInput } from "./matters/matters.ts";
export type { CompletedRun, RunInput, Said, SayInput, SummaryUpdate } from "./matters/runs.ts";
export type { MatterEventInput, MatterView, MatterViewOptions, TimelinePage } from "./matters/timeline.ts";
export { type CardRef, cardRefOf, type Preview, previewOf } from "./records/excerpts.ts";
export type { Handoff } from "./records/handoff.ts";
export type { Attachment, MatterEvent, MatterEventKind } from "./records/matter-event.ts";
export type { Matter, MatterContext, MatterStatus, TitleSource } from "./records/matter.ts";
export type { DailyPlan, Goal, PlanSuggestion, Review, ReviewKind } from "./records/planning.ts";
export type { Claim, Horizon, Period, Todo, TodoStatus } from "./records/todo.ts";
export type { RunActor, RunStart, RunSteer, StartRun, Steered, SteerRun } from "./run-port.ts";
export {
  type GoalFilter,
  type ListPlace,
  listPlaceOf,
  type MatterFilter,
  type ReviewFilter,
  type TimelineFilter,
  type TodoFilter,
} from "./store/filters.ts";
export type { Viewer } from "./store/visibility.ts";
export { MemoryWorkStore, SqliteWorkStore, type WorkStore } from "./store/work-store.ts";
export type { WorkEvent, WorkOptions } from "./work-context.ts";
export { WorkError, type WorkErrorCode } from "./work-error.ts";
export { Work } from "./work.ts";
