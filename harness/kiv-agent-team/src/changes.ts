/*
 * Computes the next version of a task from the team's state and a request, without storing
 * anything or touching its input. A new task is a blank one that has been edited, so creation and
 * editing share the same checks on fields. An update passes its checks from the arguments to the
 * task, its revision, its status, its owner and its blockers, and the first one that fails decides
 * the error. Cycles through other tasks aren't looked for here; the caller has to check the graph
 * before it stores the result.
 */
import type { SessionId } from "@quorvane-ai/kiv-brand";
import { openBlockers, type TeamState } from "./projection.ts";
import { type TaskAction, type TaskOwner, type TaskStatus, TeamError, type TeamTask, TeamTaskId } from "./task.ts";

export interface TaskDraft {
  readonly subject: string;
  readonly description: string;
  readonly blockedBy?: readonly TeamTaskId[] | undefined;
  readonly writeScopes?: readonly string[] | undefined;
}

type TaskFields = { readonly [Field in keyof TaskDraft]?: TaskDraft[Field] | undefined };

/** The fields are for "edit", the owner is for "assign". */
export interface TaskUpdate extends TaskFields {
  readonly taskId: TeamTaskId;
  readonly expectedRevision: number;
  readonly action: TaskAction;
  readonly owner?: SessionId | undefined;
}

export interface Actor {
  readonly id: SessionId;
  readonly isLead: boolean;
  /** Who is to own the task: the actor for "claim", the named member for "assign". */
  readonly assignee: TaskOwner | undefined;
}

/**
 * "deleted" is in none of the lists, so a deletion is final. An "assign" is open to tasks in
 * progress, which lets them change hands.
 */
const ALLOWED_FROM: Readonly<Record<TaskAction, readonly TaskStatus[]>> = {
  claim: ["pending"],
  release: ["pending", "in_progress"],
  edit: ["pending", "in_progress", "completed"],
  assign: ["pending", "in_progress"],
  complete: ["in_progress"],
  reopen: ["completed"],
  delete: ["pending", "in_progress", "completed"],
};

export function newTask(state: TeamState, draft: TaskDraft): TeamTask {
  const id = TeamTaskId(String(state.nextTaskNumber));
  const { subject, description } = draft;
  // Has no owner. The lists stay empty unless the draft brings its own.
  const blank: TeamTask = { id, revision: 1, subject, description, status: "pending", blockedBy: [], writeScopes: [] };
  return edited(state, blank, draft);
}

/** The next revision of a task. One that has an owner is changed only by them, or by the lead. */
export function updatedTask(state: TeamState, update: TaskUpdate, actor: Actor): TeamTask {
  const { taskId, expectedRevision, action } = update;
  assertArguments(update);
  const task = state.tasks.find(({ id, status }) => id === taskId && status !== "deleted");
  if (task === undefined) throw new TeamError(`team task "${taskId}" not found`, "TEAM_TASK_NOT_FOUND");
  // Always throws. The code after each call relies on that.
  const refuse = (reason: string, code: TeamError["code"]): never => {
    throw new TeamError(`cannot ${action} team task "${taskId}": ${reason}`, code);
  };
  // Guards against lost updates: if two agents both read revision 3, the first change makes it 4
  // and the second is refused, since it still expects 3.
  if (task.revision !== expectedRevision) {
    refuse(`it is at revision ${task.revision}, not ${expectedRevision}; list the tasks again`, "TEAM_STALE_REVISION");
  }
  if (!ALLOWED_FROM[action].includes(task.status)) refuse(`it is ${task.status}`, "TEAM_INVALID_TRANSITION");
  // A task without an owner can be changed by anyone, and the lead may change all of them.
  if (task.ownerId !== undefined && task.ownerId !== actor.id && !actor.isLead) {
    refuse(`it belongs to ${task.ownerName ?? task.ownerId}`, "TEAM_NOT_TASK_OWNER");
  }
  // Open blockers only keep a task from being claimed. It can still be edited, assigned or
  // deleted.
  const blockers = action === "claim" ? openBlockers(state, task) : [];
  if (blockers.length > 0) refuse(`it is blocked by ${blockers.join(", ")}`, "TEAM_TASK_BLOCKED");
  // Raises the number by exactly one, which the projection insists on when it applies the event.
  return { ...applyAction(state, task, update, actor), revision: task.revision + 1 };
}

function applyAction(state: TeamState, task: TeamTask, update: TaskUpdate, { assignee }: Actor): TeamTask {
  // Leaves the owner's fields out altogether, so a new owner without a name doesn't inherit the
  // old one's.
  const { ownerId: _id, ownerName: _name, ...unowned } = task;
  switch (update.action) {
    case "claim":
      return { ...unowned, ...assignee, status: "in_progress" };
    case "assign":
      // Keeps the status: a pending task stays pending until its new owner claims it.
      return { ...unowned, ...assignee };
    case "release":
    case "reopen":
      return { ...unowned, status: "pending" };
    case "edit":
      return edited(state, task, update);
    case "complete":
      // The owner stays on record, so it takes them or the lead to reopen the task.
      return { ...task, status: "completed" };
    case "delete":
      return { ...task, status: "deleted" };
  }
}

/** An argument that the action would ignore is refused: the caller would think it had been applied. */
function assertArguments({ action, owner, subject, description, blockedBy, writeScopes }: TaskUpdate): void {
  // An empty string or list counts as given, because ?? passes over only null and undefined.
  const hasFields = (subject ?? description ?? blockedBy ?? writeScopes) !== undefined;
  // Works both ways: fields without "edit" are refused, and so is an "edit" without fields.
  if (hasFields !== (action === "edit")) {
    throw invalid('the action "edit", and no other, takes a new subject, description, blockers or write scopes');
  }
  if ((owner !== undefined) !== (action === "assign"))
    throw invalid('the action "assign", and no other, takes an owner');
}

function edited(state: TeamState, task: TeamTask, fields: TaskFields): TeamTask {
  const { subject = task.subject, description = task.description, blockedBy, writeScopes } = fields;
  if (subject.trim() === "") throw invalid("the subject of a team task must not be empty");
  // An empty list is truthy, so it clears the old blockers or scopes, while a missing one leaves
  // them as they are. Scopes are compared after they are normalized, so "src" and "src/" become
  // one.
  return {
    ...task,
    subject: subject.trim(),
    description,
    ...(blockedBy && { blockedBy: dependencies(blockedBy, state, task.id) }),
    ...(writeScopes && { writeScopes: [...new Set(writeScopes.map(writeScope))] }),
  };
}

/**
 * The whole list replaces the old one. A repeated blocker is an error here, whereas repeated write
 * scopes are merged.
 */
function dependencies(requested: readonly TeamTaskId[], { tasks }: TeamState, ownId: TeamTaskId): TeamTaskId[] {
  const accepted = new Set<TeamTaskId>();
  for (const blocker of requested) {
    if (blocker === ownId) throw new TeamError("a team task cannot block itself", "TEAM_TASK_DEPENDENCY_CYCLE");
    if (accepted.has(blocker)) throw invalid(`duplicate blocker "${blocker}"`);
    if (!tasks.some(({ id, status }) => id === blocker && status !== "deleted")) {
      throw new TeamError(`blocker task "${blocker}" not found`, "TEAM_TASK_NOT_FOUND");
    }
    accepted.add(blocker);
  }
  return [...accepted];
}

function writeScope(text: string): string {
  // Brings a path to one form: ".\src\a\" becomes "./src/a/", loses its "./", and ends up as
  // "src/a" once the empty last segment is popped.
  const segments = text.replaceAll("\\", "/").replace(/^\.\//, "").split("/");
  while (segments.at(-1) === "") segments.pop();
  const scope = segments.join("/");
  // "/etc" has an empty first segment and "a/../b" a "..", so both are refused, as are drive
  // letters and a scope that comes out empty.
  if (scope === "" || /^[a-z]:/i.test(scope) || segments.some((segment) => ["", ".", ".."].includes(segment))) {
    throw new TeamError(`invalid workspace-relative write scope ${JSON.stringify(text)}`, "TEAM_INVALID_WRITE_SCOPE");
  }
  return scope;
}

function invalid(message: string): TeamError {
  return new TeamError(message, "TEAM_INVALID_ARGUMENT");
}
