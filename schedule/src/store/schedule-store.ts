import type { RecordRef } from "@plenvaro/contracts";
import { openStore, type Store, type StoredRecords, type StoreOptions } from "@plenvaro/core";
import type { ScheduledTask, TaskState } from "../tasks/task.ts";
import type { InstanceState, WorkflowInstance } from "../workflows/workflow.ts";
import { SCHEDULE_FILE, SCHEDULE_MIGRATIONS } from "./migrations.ts";

export interface TaskFilter {
  workspace_id: string;
  owner?: string | undefined;
  role_id?: string | undefined;
  assignment_id?: string | undefined;
  handler?: string | undefined;
  conversation_id?: string | undefined;
  approval?: string | undefined;
  /** That the trigger waits for. */
  event?: string | undefined;
  state?: readonly TaskState[] | undefined;
}

export interface InstanceFilter {
  workspace_id: string;
  def_id?: string | undefined;
  conversation_id?: string | undefined;
  subject?: RecordRef | undefined;
  state?: readonly InstanceState[] | undefined;
}

/** For what a crash may have left under way: it is looked at whenever anything is. */
const ALWAYS = 0;

/** The scheduled tasks and workflow instances of all brands. Lists are sorted by id, unless they say otherwise. */
export class ScheduleStore {
  readonly file: Store;
  private readonly tasks: StoredRecords<ScheduledTask, ReturnType<typeof taskColumns>>;
  private readonly instances: StoredRecords<WorkflowInstance, ReturnType<typeof instanceColumns>>;

  constructor(file: Store) {
    this.file = file;
    this.tasks = file.records("scheduled_tasks", taskColumns);
    this.instances = file.records("workflow_instances", instanceColumns);
  }

  putTask(task: ScheduledTask): void {
    this.tasks.put(task);
  }

  getTask(id: string): ScheduledTask | undefined {
    return this.tasks.get(id);
  }

  listTasks(filter: TaskFilter): ScheduledTask[] {
    return this.tasks.list(filter).sort(byId);
  }

  /** Earliest first. The running ones are among them, whatever their lease says. */
  dueTasks(before: string): ScheduledTask[] {
    return this.tasks.select(reached("scheduled_tasks", "due_ms"), Date.parse(before)).sort(byDue);
  }

  deleteTask(id: string): void {
    this.tasks.remove(id);
  }

  workspaces(): string[] {
    const text = "SELECT DISTINCT workspace_id FROM scheduled_tasks ORDER BY workspace_id";
    const rows = this.file.prepare<{ workspace_id: string }>(text).all();
    return rows.map(({ workspace_id }) => workspace_id);
  }

  putInstance(instance: WorkflowInstance): void {
    this.instances.put(instance);
  }

  getInstance(id: string): WorkflowInstance | undefined {
    return this.instances.get(id);
  }

  listInstances({ subject, ...filter }: InstanceFilter): WorkflowInstance[] {
    const about = subject && { subject_type: subject.type, subject_id: subject.id };
    return this.instances.list({ ...filter, ...about }).sort(byId);
  }

  /** Those whose wait has ended, and those that were left between two steps. */
  wakeableInstances(before: string): WorkflowInstance[] {
    return this.instances.select(reached("workflow_instances", "wake_ms"), Date.parse(before)).sort(byId);
  }

  waitingInstances(workspace_id: string): WorkflowInstance[] {
    return this.listInstances({ workspace_id, state: ["waiting", "running"] });
  }

  /** Whether an event of the brand could fire a task or move an instance, now or once that is resumed. */
  awaitsEvents(workspace_id: string): boolean {
    const text = `
      SELECT 1 FROM scheduled_tasks
        WHERE workspace_id = ? AND event IS NOT NULL AND state IN ('active', 'pending', 'paused', 'running')
      UNION ALL SELECT 1 FROM workflow_instances WHERE workspace_id = ? AND state IN ('running', 'waiting', 'paused')`;
    return this.file.prepare(text).get(workspace_id, workspace_id) !== undefined;
  }

  /** By brand: up to which event its log has been handed to what waits there. */
  eventCursors(): Map<string, string> {
    const rows = this.file.prepare<{ workspace_id: string; event_id: string }>("SELECT * FROM event_cursors").all();
    return new Map(rows.map(({ workspace_id, event_id }) => [workspace_id, event_id]));
  }

  /** Without an event, the cursor is removed. */
  putEventCursor(workspace_id: string, event_id: string | undefined): void {
    if (event_id === undefined) this.file.prepare("DELETE FROM event_cursors WHERE workspace_id = ?").run(workspace_id);
    else this.file.prepare("INSERT OR REPLACE INTO event_cursors VALUES (?, ?)").run(workspace_id, event_id);
  }
}

export class MemoryScheduleStore extends ScheduleStore {
  constructor(options: Omit<StoreOptions, "dbPath"> = {}) {
    super(openStore(SCHEDULE_FILE, SCHEDULE_MIGRATIONS, options));
  }
}

/** What `dueTasks` selects by. */
export function isDue(task: ScheduledTask, before: string): boolean {
  return (dueMs(task) ?? Infinity) <= Date.parse(before);
}

/** As a subquery, since records come in the order of their rows, for which SQLite would rather walk the whole table. */
function reached(table: string, column: string): string {
  return `rowid IN (SELECT rowid FROM ${table} WHERE ${column} <= ?)`;
}

function taskColumns(task: ScheduledTask) {
  const { workspace_id, owner, role_id, assignment_id, handler, state, approval, origin, trigger } = task;
  return {
    workspace_id,
    owner,
    role_id,
    assignment_id,
    handler,
    state,
    approval,
    conversation_id: origin?.conversation_id,
    event: trigger.kind === "after_event" ? trigger.event : undefined,
    due_ms: dueMs(task),
  };
}

function instanceColumns(instance: WorkflowInstance) {
  const { workspace_id, def, state, conversation_id, subject } = instance;
  const about = { subject_type: subject.type, subject_id: subject.id };
  return { workspace_id, def_id: def.id, state, conversation_id, ...about, wake_ms: wakeMs(instance) };
}

function dueMs({ state, next_fire_at }: ScheduledTask): number | undefined {
  if (state === "running") return ALWAYS;
  return state === "active" && next_fire_at !== undefined ? Date.parse(next_fire_at) : undefined;
}

function wakeMs({ state, waiting }: WorkflowInstance): number | undefined {
  if (state === "running") return ALWAYS;
  return state === "waiting" && waiting?.until !== undefined ? Date.parse(waiting.until) : undefined;
}

function byId(a: { id: string }, b: { id: string }): number {
  return a.id < b.id ? -1 : 1;
}

function byDue(a: ScheduledTask, b: ScheduledTask): number {
  return (dueMs(a) ?? 0) - (dueMs(b) ?? 0) || byId(a, b);
}
