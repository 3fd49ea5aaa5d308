export type { CalendarRange, CalendarSources } from "./calendar/calendar.ts";
export {
  busySpans,
  estimateTodoMinutes,
  freeSlots,
  overlaps,
  type SlotSearch,
  slotStarts,
  type Span,
} from "./calendar/free-time.ts";
export type {
  CalendarItem,
  CardSource,
  DeliverableSource,
  MeetingSource,
  PostSource,
  StandbySource,
  TaskSource,
} from "./calendar/items.ts";
export { proposeSlots, type SlotProposal, type SlotRequest } from "./calendar/slot-proposal.ts";
export { DEFAULT_WORK_HOURS, normalizeWorkHours, type WorkHours } from "./calendar/work-hours.ts";
export { type HandoffItem, handoffItemOf } from "./handoffs/lists.ts";
export type { HandoffObject, HandoffRef, PersonLabel } from "./handoffs/objects.ts";
export { DEFAULT_HANDOFF_DAYS, type Offer } from "./handoffs/offering.ts";
export type { Acceptance } from "./handoffs/settling.ts";
export {
  dayRange,
  localDate,
  type LocalNow,
  localTime,
  startOfDay,
  startOfWeek,
  type TimeRange,
  utcTime,
  weekdayOf,
} from "./local-time.ts";
export type { IdleSweep } from "./matters/archiving.ts";
export type { MatterInput } from "./matters/matters.ts";
export { type MatterRunState, matterRunStateOf } from "./matters/run-state.ts";
export type { CompletedRun, RunInput, Said, SayInput, SummaryUpdate } from "./matters/runs.ts";
export type { MatterEventInput, MatterView, MatterViewOptions, TimelinePage } from "./matters/timeline.ts";
export type { AdoptedPlan, Adoption } from "./planning/adoption.ts";
export {
  type GoalInput,
  type GoalMeasure,
  type GoalNode,
  type GoalProgress,
  goalProgress,
  goalTree,
} from "./planning/goals.ts";
export { filterCollidingSuggestions, planSummary, promoteSuggestion } from "./planning/plan-draft.ts";
export type { PlanRequest } from "./planning/plans.ts";
export { battleReport, buildReview, type CardOutcome, type ReviewFacts, reviewTitle } from "./planning/reviews.ts";
export { type KeywordScore, keywordScore, type RecallDocument, textMatches } from "./recall/scoring.ts";
export { queryTerms, recallTokens } from "./recall/terms.ts";
export { type CardRef, cardRefOf, type Preview, previewOf } from "./records/excerpts.ts";
export { assertNotHandingOff, type Handoff, pendingReceiverOf } from "./records/handoff.ts";
export type { Attachment, MatterEvent, MatterEventKind } from "./records/matter-event.ts";
export type { Matter, MatterContext, MatterStatus, TitleSource } from "./records/matter.ts";
export type {
  BattleReport,
  DailyPlan,
  Goal,
  PlanDraft,
  PlanSuggestion,
  Review,
  ReviewDraft,
  ReviewKind,
} from "./records/planning.ts";
export {
  type Claim,
  type Horizon,
  type Period,
  type Todo,
  type TodoStatus,
  UNCLAIMED_OWNER,
  UNFINISHED,
} from "./records/todo.ts";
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
export { isVisibleTo, type Viewer } from "./store/visibility.ts";
export { MemoryWorkStore, SqliteWorkStore, type WorkStore } from "./store/work-store.ts";
export type { TodoAuthor } from "./todos/add-todo.ts";
export type { TodoPatch } from "./todos/changes.ts";
export { type Claimant, type PoolInput, type PoolItem, poolItemOf } from "./todos/claim-pool.ts";
export {
  collisionReason,
  findInProgressSimilar,
  type InProgressItem,
  type SimilarCandidate,
} from "./todos/collisions.ts";
export type { Inbox, TodoView } from "./todos/horizon.ts";
export type { IdleTodoReport } from "./todos/idle-sweep.ts";
export type { InProgressScope, RefusedCandidate } from "./todos/in-progress.ts";
export type { ChildTodoInput, TodoInput } from "./todos/todos.ts";
export type { WorkEvent, WorkOptions } from "./work-context.ts";
export { WorkError, type WorkErrorCode } from "./work-error.ts";
export { Work } from "./work.ts";
