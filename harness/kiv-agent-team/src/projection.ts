/*
 * Rebuilds a team's task board from the events of a session and derives the view that callers see.
 * Each event goes through applyProjectionEvent, which returns a new state, or the same one if the
 * event doesn't concern it. An event that can't be applied doesn't throw but leaves its message in
 * the state, and the tasks stay as they were before it. Readiness and overlap warnings aren't
 * stored; they are worked out from the whole state whenever a view is made.
 */
import type { SessionEvent, SessionEvents } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";
import { assertTaskGraphCandidate } from "./task-graph.ts";
import { parseTask, TeamId, type TeamTask } from "./task.ts";

declare module "@quorvane-ai/kiv-session" {
  interface SessionEvents {
    "team/mode": { readonly enabled?: boolean };
    /** The whole task, as it is after a change. */
    "team/task": { readonly teamId: TeamId; readonly version: number; readonly task: TeamTask };
  }
}

export const TASK_EVENT_VERSION = 2;

export interface TeamState {
  readonly id: TeamId;
  /**
   * Events below this number came from another session; a switch among them doesn't count here.
   */
  readonly inheritedEventCount: number;
  readonly enabled?: boolean;
  /** In the order of their creation. */
  readonly tasks: readonly TeamTask[];
  /**
   * Above every numeric id so far. Deleted tasks stay in the list and numbers aren't used again.
   */
  readonly nextTaskNumber: number;
  /** Why an event didn't apply. No task event after it is applied. */
  readonly failure?: string;
}

export interface TaskView extends TeamTask {
  /** Pending, and all of its blockers are completed. */
  readonly ready: boolean;
  /**
   * Only hints: an overlap stops no change.
   */
  readonly writeScopeWarnings: readonly string[];
}

export interface TeamView {
  readonly enabled: boolean;
  /** Without the deleted ones. */
  readonly tasks: readonly TaskView[];
  readonly failure?: string;
}

export const teamProjectionDefinition: ProjectionDefinition<TeamState, TeamView> = {
  key: "agentTeam",
  stateVersion: 1,
  stateSchema: { parse: parseState },
  init: ({ id }, inheritedEventCount) => ({ id: TeamId(id), inheritedEventCount, tasks: [], nextTaskNumber: 1 }),
  apply: applyProjectionEvent,
  // The registry keeps a view until the state changes.
  wire: { view: teamProjectionView, viewSchema: { parse: (view) => view as TeamView }, summary: false },
};

export function applyProjectionEvent(state: TeamState, event: SessionEvent): TeamState {
  if (event.type === "team/mode") {
    const { enabled } = event.data;
    // The number is compared so that a fork doesn't take over the setting of the session it came
    // from.
    return event.seq >= state.inheritedEventCount && typeof enabled === "boolean" ? { ...state, enabled } : state;
  }
  if (event.type !== "team/task" || state.failure !== undefined) return state;
  try {
    return applyTaskEvent(state, event.data);
  } catch (error) {
    // Mode events are still applied after this, but no later task can build on one that is
    // missing.
    return { ...state, failure: (error as Error).message };
  }
}

function applyTaskEvent(state: TeamState, { teamId, version, task }: SessionEvents["team/task"]): TeamState {
  // The first task names the team. So a fork, which has another session id, keeps its board.
  if (state.tasks.length > 0 && teamId !== state.id) return state;
  if (version !== TASK_EVENT_VERSION) throw new Error(`unsupported Agent Teams event version ${version}`);
  // Takes the id from the event, which matters for the first task only; after that the two are
  // equal.
  return applyTask({ ...state, id: teamId }, parseTask(task));
}

function applyTask(state: TeamState, task: TeamTask): TeamState {
  const { tasks } = state;
  // Gives -1 for a new task, and the lookup below is then undefined.
  const place = tasks.findIndex(({ id }) => id === task.id);
  const previous = tasks[place];
  // A new task has to come with revision 1, and one at revision 3 has to be followed by 4. A gap
  // or a repeat means that the log isn't whole.
  if (task.revision !== (previous?.revision ?? 0) + 1) {
    throw new Error(`team task "${task.id}" ${previous ? "revision is not contiguous" : "must begin at revision 1"}`);
  }
  assertTaskGraphCandidate(tasks, task);
  // The id "7" makes the next number at least 8. An id that isn't all digits becomes NaN, counts
  // as 0 and leaves the number alone.
  const number = /^\d+$/.test(task.id) ? Number(task.id) : Number.NaN;
  const following = isCount(number) ? Math.min(number + 1, Number.MAX_SAFE_INTEGER) : 0;
  // The first task switches the board on unless a mode event has already decided. An updated task
  // keeps its place, so the order of creation holds.
  return {
    ...state,
    enabled: state.enabled ?? true,
    tasks: previous ? tasks.with(place, task) : [...tasks, task],
    nextTaskNumber: Math.max(state.nextTaskNumber, following),
  };
}

export function teamProjectionView(state: TeamState): TeamView {
  // A board without events shows as off, although its first task may be created.
  const { enabled = false, tasks, failure } = state;
  const views = tasks.filter(({ status }) => status !== "deleted").map((task) => projectTaskView(state, task));
  return { enabled, tasks: views, ...(failure !== undefined && { failure }) };
}

export function projectTaskView(state: TeamState, task: TeamTask): TaskView {
  // Scopes overlap if either contains the other, so "src" and "src/a" do in both directions.
  const overlaps = ({ writeScopes }: TeamTask): boolean =>
    writeScopes.some((theirs) => task.writeScopes.some((own) => contains(own, theirs) || contains(theirs, own)));
  return {
    ...task,
    blockedBy: [...task.blockedBy],
    writeScopes: [...task.writeScopes],
    ready: task.status === "pending" && openBlockers(state, task).length === 0,
    writeScopeWarnings: state.tasks
      .filter((other) => other.id !== task.id && other.status === "in_progress" && overlaps(other))
      .map(({ id }) => `write scopes overlap with ${id}`),
  };
}

export function openBlockers({ tasks }: TeamState, { blockedBy }: TeamTask): string[] {
  // A blocker that isn't found counts as open too, so a gap never makes a task ready.
  return blockedBy.filter((blocker) => tasks.find(({ id }) => id === blocker)?.status !== "completed");
}

/** By whole segments: "src/a" doesn't contain "src/ab". */
function contains(scope: string, path: string): boolean {
  // The added slash marks the segment's end: "src/a/b/" starts with "src/a/", but "src/ab/"
  // doesn't. Equal paths contain each other.
  return `${path}/`.startsWith(`${scope}/`);
}

/**
 * Checks a stored state before it is used again: the id, both counts and each task. The other
 * fields are taken over as they are.
 */
function parseState(value: unknown): TeamState {
  const isState =
    isRecord(value) && typeof value.id === "string" && [value.inheritedEventCount, value.nextTaskNumber].every(isCount);
  if (!isState || !Array.isArray(value.tasks)) throw new TypeError("stored team board is malformed");
  return { ...value, tasks: value.tasks.map(parseTask) } as unknown as TeamState;
}
