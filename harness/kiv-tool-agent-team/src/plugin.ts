/*
 * Registers three tools with which agents create, list and update tasks on one shared board. The
 * definitions hold the schemas and the texts for the model, while the work is done by calls.ts,
 * which gets the plugin's ctx along with the arguments and the execution. All three share one
 * output form, a JSON value that is rendered as text.
 */
import { TASK_ACTIONS } from "@quorvane-ai/kiv-agent-team";
import { defineTool } from "@quorvane-ai/kiv-tools";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";

export const name = "tool-agent-team";
/**
 * apply registers on tools, and calls.ts reaches agentTeams and subagents through the same ctx, so
 * a service used there has to be listed here.
 */
export const inject = ["agentTeams", "subagents", "tools"];

/**
 * Shared by the create and update tools, so that both describe the field in the same words.
 */
const BLOCKED_BY = {
  type: "array",
  items: { type: "string" },
  description: "Ids of the tasks that have to be completed first.",
} as const;
const WRITE_SCOPES = {
  type: "array",
  items: { type: "string" },
  description: "Files or directories that it will write, relative to the workspace. Overlaps are warned of.",
} as const;

/**
 * The schema says no more than that the value is JSON; the model reads it as one compact line,
 * with nextCursor and the revisions in it.
 */
const output = {
  schema: { type: "json" },
  render: (_: unknown, value: JsonValue) => [{ type: "text" as const, text: JSON.stringify(value) }],
} as const;

/** Gives the agents of a tree their shared task board. */
export function apply(ctx: Context): void {
  // The import runs at the first tool call, not when the plugin is applied. Later calls get the
  // same module from the runtime's module cache.
  const calls = () => import("./calls.ts");
  ctx.tools.register(
    defineTool({
      name: "team_task_create",
      description: "Adds a task to the board that the lead shares with all its subagents. Nobody is told of it.",
      parameters: {
        subject: { type: "string", required: true, description: "A short title." },
        description: { type: "string", required: true },
        blocked_by: BLOCKED_BY,
        write_scopes: WRITE_SCOPES,
      },
      output,
      execute: async (args, execution) => (await calls()).createTask(ctx, args, execution),
    }),
  );
  // The schema takes any number for cursor and limit. That they are whole and in range is checked
  // in listTasks, as is the clash of owner with unowned.
  ctx.tools.register(
    defineTool({
      name: "team_task_list",
      description: "Lists the tasks of the shared board, oldest first.",
      parameters: {
        status: { type: "string", enum: ["pending", "in_progress", "completed"] },
        owner: { type: "string", description: "An agent's name. Not with `unowned`." },
        unowned: { type: "boolean" },
        ready: { type: "boolean", description: "Whether it is pending with all its blockers completed." },
        cursor: { type: "number", description: "The `nextCursor` of the page before." },
        limit: { type: "number", description: "From 1 through 100; by default 50." },
      },
      output,
      // Listing only reads the board, so it may run beside other calls. The two tools that change
      // tasks make no such claim.
      isConcurrencySafe: () => true,
      execute: async (args, execution) => (await calls()).listTasks(ctx, args, execution),
    }),
  );
  // Which fields go with which action is told only in the description: the schema leaves them
  // optional, and updateTask passes on whatever was given.
  ctx.tools.register(
    defineTool({
      name: "team_task_update",
      description:
        "Changes a task of the shared board: claim a ready one before you work on it, then complete or release it. " +
        "Only edit takes new fields, and only assign an owner. An owned task is changed by its owner or the lead.",
      parameters: {
        task_id: { type: "string", required: true },
        expected_revision: { type: "integer", required: true, description: "The revision that you saw last." },
        action: { type: "string", required: true, enum: TASK_ACTIONS },
        subject: { type: "string" },
        description: { type: "string" },
        blocked_by: BLOCKED_BY,
        write_scopes: WRITE_SCOPES,
        owner: { type: "string", description: "An agent's name." },
      },
      output,
      execute: async (args, execution) => (await calls()).updateTask(ctx, args, execution),
    }),
  );
}
