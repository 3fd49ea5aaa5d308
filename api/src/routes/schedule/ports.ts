/*
 * Describes what the schedule routes need from the rest of the program, so that they can run
 * without knowing how tasks, workflows or background work are kept. `SchedulePorts` bundles the
 * ports, and a route builder asks for that bundle by actor. Many of the types are cut out of the
 * scheduling package's own, so a change of field there shows up here at compile time.
 */
import type { Actor, JsonObject, RecordRef } from "@plenvaro/contracts";
import type {
  BackgroundStatus,
  FireOutcome,
  InstanceFilter,
  ScheduledTask,
  TaskFilter,
  TaskPatch,
  WorkflowInstance,
} from "@plenvaro/schedule/scheduling";
import type { CatalogPort } from "../shared/catalog.ts";

export interface SchedulePorts {
  tasks: SchedulePort;
  workflows: WorkflowPort;
  background: BackgroundPort;
  /**
   * The key has to be there even when its value is undefined. Without a catalogue, `guardSimilar`
   * finds no hits and creation goes ahead unchecked.
   */
  catalog: CatalogPort | undefined;
}

export interface SchedulePort {
  list(query: TaskQuery): ScheduledTask[];
  create(input: NewTask): Promise<ScheduledTask>;
  update(actor: Actor, id: string, change: TaskChange): Promise<ScheduledTask>;
  cancel(actor: Actor, id: string): Promise<ScheduledTask>;
  runNow(actor: Actor, id: string): Promise<FireOutcome>;
}

/**
 * The list route fills in the person and the assignment whatever the scope is, so an
 * implementation can pick the one that its scope needs.
 */
export interface TaskQuery extends Pick<TaskFilter, "conversation_id" | "state"> {
  scope: "mine" | "position" | "workspace";
  person_id: string;
  assignment_id: string;
}

export interface NewTask extends Actor, Pick<ScheduledTask, "trigger" | "handler" | "params" | "misfire_policy"> {
  assignment_id: string;
  title: string;
  /** The position that it runs for, where that isn't the one that the person acts for. */
  target_assignment_id?: string | undefined;
  conversation_id?: string | undefined;
}

/** An `action` comes before a `rule`, and a `rule` before all else but the title. */
export interface TaskChange extends Pick<TaskPatch, "trigger" | "title" | "params" | "misfire_policy"> {
  action?: "pause" | "resume" | undefined;
  rule?: JsonObject | undefined;
}

type Shown = "id" | "def" | "workspace_id" | "role_id" | "subject" | "state" | "cursor" | "history" | "started_at";

export type WorkflowView = Pick<WorkflowInstance, Shown | "conversation_id">;

export interface WorkflowPort {
  /**
   * The filter has no `workspace_id`, so a caller can't name a brand through it.
   */
  list(query: Omit<InstanceFilter, "workspace_id">): WorkflowView[];
  /**
   * Undefined means that there is no such instance, which the route turns into `not_found`.
   */
  workflow(id: string): WorkflowView | undefined;
  workflowDefinition(def_id: string): { id: string; name: string } | undefined;
  startWorkflow(
    actor: Actor,
    input: { def_id: string; subject: RecordRef; conversation_id: string | undefined },
  ): Promise<WorkflowView>;
  steer(actor: Actor, id: string, action: "pause" | "resume" | "cancel"): Promise<WorkflowView>;
}

export interface BackgroundPort {
  status(actor: Actor, workspace_id: string): BackgroundStatus;
  set(actor: Actor, workspace_id: string, change: { halted: boolean; reason?: string | undefined }): BackgroundStatus;
}
