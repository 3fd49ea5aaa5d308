/*
 * Lets the agents of a tree list, create and change common tasks. A change is computed by the
 * functions of changes.ts from the projected state of the root's session, checked against the
 * dependency graph and appended as an event, from which the projection makes the next state.
 * Whatever has to be awaited, such as imports and the lookup of a member, happens before commit,
 * which then reads the state afresh. The projection has to be registered by the init step before
 * any other method is called.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import type { SessionId } from "@quorvane-ai/kiv-brand";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import type {} from "@quorvane-ai/kiv-subagent";
import { type Context, Service } from "@quorvane-ai/trellon";
import type { TaskDraft, TaskUpdate } from "./changes.ts";
import {
  projectTaskView,
  TASK_EVENT_VERSION,
  type TaskView,
  teamProjectionDefinition,
  teamProjectionView,
  type TeamState,
} from "./projection.ts";
import { assertTaskGraphCandidate, TeamTaskGraphError } from "./task-graph.ts";
import { type TaskOwner, TeamError, type TeamTask } from "./task.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    agentTeams: TeamTaskBoard;
  }
}

/**
 * Turns what the graph check found into the codes that callers of the board know.
 */
const VIOLATION_CODES = {
  cycle: "TEAM_TASK_DEPENDENCY_CYCLE",
  duplicate: "TEAM_INVALID_ARGUMENT",
  missing: "TEAM_TASK_NOT_FOUND",
} as const;

/** The tasks that the agents of a tree share. They are kept in the log of its root. */
export class TeamTaskBoard extends Service {
  static readonly inject = ["sessionProjections", "subagents"];

  /** Where the service itself stands, whoever calls it. */
  private readonly home: Context;
  /** There from the activation on. */
  declare private states: ProjectionHandle<TeamState>;

  constructor(ctx: Context) {
    super(ctx, "agentTeams");
    this.home = ctx;
  }

  override async [Service.init](): Promise<void> {
    this.states = await this.home.sessionProjections.register(teamProjectionDefinition);
  }

  listTasks(caller: Agent): readonly TaskView[] {
    return teamProjectionView(this.stateFor(caller)).tasks;
  }

  async createTask(caller: Agent, draft: TaskDraft, signal: AbortSignal): Promise<TaskView> {
    const { newTask } = await import("./changes.ts");
    return this.commit(caller, signal, (state) => newTask(state, draft));
  }

  async updateTask(caller: Agent, update: TaskUpdate, signal: AbortSignal): Promise<TaskView> {
    const { updatedTask } = await import("./changes.ts");
    const root = this.home.subagents.rootOf(caller);
    // Only "assign" may name an owner. One given with another action is looked up here all the
    // same and refused later by updatedTask.
    const target = update.action === "claim" ? caller.id : update.owner;
    const assignee = target === undefined ? undefined : await this.resolveAssignee(root, target, signal);
    // The lead is the root agent itself, compared as an object.
    const actor = { id: caller.id, isLead: caller === root, assignee };
    return this.commit(caller, signal, (state) => updatedTask(state, update, actor));
  }

  /** Reads, checks and appends in one synchronous stretch: a single bad event would fail the board for good. */
  private commit(caller: Agent, signal: AbortSignal, change: (state: TeamState) => TeamTask): TaskView {
    // The last point at which an abort counts. After the append the change stands.
    signal.throwIfAborted();
    const state = this.stateFor(caller);
    // Undefined passes: a board without any event yet is switched on by its first task.
    if (state.enabled === false) throw new TeamError("this team's task board is switched off", "TEAM_DISABLED");
    const task = change(state);
    try {
      assertTaskGraphCandidate(state.tasks, task);
    } catch (cause) {
      if (!(cause instanceof TeamTaskGraphError)) throw cause;
      // A deletion breaks the graph when another task still names this one as a blocker.
      const advice = task.status === "deleted" ? "; take it out of that task's blockers first" : "";
      throw new TeamError(cause.message + advice, VIOLATION_CODES[cause.violation], { cause });
    }
    const { session } = this.home.subagents.rootOf(caller);
    session.append("team/task", { teamId: state.id, version: TASK_EVENT_VERSION, task });
    // The state is read again after the append, so that readiness and warnings are worked out with
    // the change in it.
    return projectTaskView(this.states.stateOf(session), task);
  }

  private stateFor(caller: Agent): TeamState {
    // Listing and changing both come through here, so a damaged board refuses both.
    const state = this.states.stateOf(this.home.subagents.rootOf(caller).session);
    if (state.failure === undefined) return state;
    throw new TeamError(`this team's task board is damaged: ${state.failure}`, "TEAM_BOARD_FAILED");
  }

  private async resolveAssignee(root: Agent, target: SessionId, signal: AbortSignal): Promise<TaskOwner> {
    const { subagents } = this.home;
    if (target === root.id) return { ownerId: target, ownerName: subagents.namesOf(root).self };
    const member = (await subagents.listDescendants(root.id, signal)).find(({ id }) => id === target);
    // Other kinds of descendants can't own a task, and an unknown id ends here too, as member is
    // then undefined.
    if (member?.kind !== "child" || member.mode !== "continuable") {
      const message = `agent "${target}" is not a continuable descendant of this task board's root`;
      throw new TeamError(message, "TEAM_MEMBER_NOT_FOUND");
    }
    return { ownerId: target, ...(member.path !== undefined && { ownerName: member.path }) };
  }
}
