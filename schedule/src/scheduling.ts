// Apart from `index.ts`, which every start of the server loads for its time zones.
export { SCHEDULE_EVENTS, type ScheduleEvent, WORKFLOW_EVENTS } from "./events.ts";
export { type InstanceFilter, MemoryScheduleStore, ScheduleStore, type TaskFilter } from "./store/schedule-store.ts";
export { type ApprovalVerdict, decideScheduleApproval, type TaskEffect } from "./tasks/approval-policy.ts";
export { type BackgroundStatus, brandBackgroundStatus } from "./tasks/background-status.ts";
export type { FireOutcome } from "./tasks/dispatcher.ts";
export type { RulesPort } from "./tasks/fire-times.ts";
export { LEASE_MS } from "./tasks/leases.ts";
export type { FireContext, Handler, SchedulerOptions } from "./tasks/scheduler-options.ts";
export { createScheduler, type Scheduler } from "./tasks/scheduler.ts";
export {
  type MisfirePolicy,
  type ScheduledTask,
  SYSTEM_ASSIGNMENT,
  type TaskInput,
  type TaskPatch,
  type TaskState,
  titleOf,
  type Trigger,
  UNFINISHED_TASK,
} from "./tasks/task.ts";
export { createWorkflowEngine, type WorkflowEngine } from "./workflows/engine.ts";
export { PACKAGED_WORKFLOWS } from "./workflows/packaged.ts";
export type { StepRequest, WorkflowPeople } from "./workflows/steps.ts";
export { HUMAN_TASK_DONE } from "./workflows/waking.ts";
export {
  type InstanceState,
  UNFINISHED_INSTANCE,
  type WorkflowDefinition,
  type WorkflowEvent,
  type WorkflowInstance,
  type WorkflowStep,
} from "./workflows/workflow.ts";
