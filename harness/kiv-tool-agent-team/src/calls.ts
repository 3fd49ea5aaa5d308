/*
 * Carries out create, update and list calls on a shared task board. Snake-case tool arguments are
 * turned into the camel-case fields that ctx.agentTeams takes, and the task views that come back
 * are returned as JSON. Each call acts for the agent of its ToolExecution and fails without one.
 * Owner names become ids through ctx.subagents before the board sees them, and withOwnerName puts
 * a readable owner on the way back. Nothing is kept here between calls.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import { type TaskAction, type TaskView, TeamError, TeamTaskId } from "@quorvane-ai/kiv-agent-team";
import { SubagentError } from "@quorvane-ai/kiv-subagent";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import { isCount, type JsonObject } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";

interface CreateArguments {
  readonly subject: string;
  readonly description: string;
  readonly blocked_by?: readonly string[];
  readonly write_scopes?: readonly string[];
}

interface UpdateArguments extends Partial<CreateArguments> {
  readonly task_id: string;
  readonly expected_revision: number;
  readonly action: TaskAction;
  readonly owner?: string;
}

interface ListArguments {
  readonly cursor?: number;
  readonly limit?: number;
  readonly status?: string;
  readonly owner?: string;
  readonly unowned?: boolean;
  readonly ready?: boolean;
}

export async function createTask(ctx: Context, args: CreateArguments, execution: ToolExecution): Promise<JsonObject> {
  const { subject, description } = args;
  const draft = { subject, description, ...listsOf(args) };
  return withOwnerName(await ctx.agentTeams.createTask(callerOf(execution), draft, execution.signal));
}

export async function updateTask(ctx: Context, args: UpdateArguments, execution: ToolExecution): Promise<JsonObject> {
  const { task_id: taskId, expected_revision: expectedRevision, action, subject, description } = args;
  // The owner is resolved before the update is sent, so an unknown name rejects the call while the
  // task is still untouched.
  const owner = await resolveOwner(ctx, args.owner, execution);
  const update = {
    taskId: TeamTaskId(taskId),
    expectedRevision,
    action,
    subject,
    description,
    owner,
    ...listsOf(args),
  };
  return withOwnerName(await ctx.agentTeams.updateTask(callerOf(execution), update, execution.signal));
}

export async function listTasks(ctx: Context, args: ListArguments, execution: ToolExecution): Promise<JsonObject> {
  const { cursor = 0, limit = 50, status, owner, unowned, ready } = args;
  if (!isCount(cursor)) throw new Error("cursor must be a non-negative safe integer");
  if (!isCount(limit) || limit < 1 || limit > 100) throw new Error("limit must be an integer from 1 through 100");
  const caller = callerOf(execution);
  // Any given value of unowned clashes with owner, false included.
  if (owner !== undefined && unowned !== undefined) throw new Error("owner and unowned filters cannot be combined");
  const ownerId = await resolveOwner(ctx, owner, execution);
  // An undefined filter admits every task, but false is a filter like any other: unowned false
  // keeps only the tasks that have an ownerId.
  const admits = (wanted: unknown, actual: unknown): boolean => wanted === undefined || wanted === actual;
  const tasks = ctx.agentTeams
    .listTasks(caller)
    .filter(
      (task) =>
        admits(status, task.status) &&
        admits(ownerId, task.ownerId) &&
        admits(unowned, task.ownerId === undefined) &&
        admits(ready, task.ready),
    );
  // The cursor is an offset into the filtered list, so it fits only a call with the same filters.
  // With four matches and limit 2, cursor 0 ends at 2 and gives nextCursor 2 because 4 > 2; cursor
  // 2 ends at 4 and gives none.
  const end = cursor + limit;
  return { tasks: tasks.slice(cursor, end).map(withOwnerName), ...(tasks.length > end && { nextCursor: end }) };
}

/**
 * A list that was left out stays undefined and an empty one stays empty, so the two can still be
 * told apart.
 */
function listsOf({ blocked_by: blockedBy, write_scopes: writeScopes }: Partial<CreateArguments>) {
  return { blockedBy: blockedBy?.map(TeamTaskId), writeScopes };
}

async function resolveOwner(ctx: Context, name: string | undefined, execution: ToolExecution) {
  if (name === undefined) return undefined;
  try {
    return await ctx.subagents.resolveName(callerOf(execution), name, execution.signal);
  } catch (cause) {
    // Only a missing member gets the team's own error code, with the first error kept as its
    // cause. Other errors, such as those of an aborted lookup, pass through unchanged.
    if (!(cause instanceof SubagentError && cause.code === "MEMBER_NOT_FOUND")) throw cause;
    throw new TeamError(cause.message, "TEAM_MEMBER_NOT_FOUND", { cause });
  }
}

/** A member without a name is addressed by its id. */
function withOwnerName(task: TaskView): JsonObject {
  const ownerName = task.ownerName ?? task.ownerId;
  return { ...task, ...(ownerName !== undefined && { ownerName }) } as unknown as JsonObject;
}

function callerOf({ agent, name }: ToolExecution): Agent {
  if (agent === undefined) throw new Error(`${name} requires a calling agent`);
  return agent;
}
