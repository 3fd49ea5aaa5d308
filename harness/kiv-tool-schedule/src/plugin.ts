/*
 * Registers the four tools through which a model creates, lists, views and edits scheduled tasks.
 * Each execute goes through forCaller, which loads caller.ts on demand and lets runForCaller check
 * the agent and deal with errors. The parameter descriptions are written for the model, and the
 * one for target is built from the service's delivery limits when the plugin is applied.
 */
import type {} from "@quorvane-ai/kiv-schedule";
import { defineTool, type ToolExecution } from "@quorvane-ai/kiv-tools";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import type { Caller } from "./caller.ts";

export const name = "tool-schedule";
/**
 * apply uses both services as soon as it runs: it asks the schedule for its limits and registers
 * on tools.
 */
export const inject = ["schedule", "tools"];

/**
 * The id is mandatory wherever it occurs, so required is set here. The title, prompt and rule
 * below lack it because schedule_create adds it, while schedule_edit takes title and prompt as
 * they are, optional.
 */
const ID = { type: "string", required: true, description: "The id of the task." } as const;
const TITLE = { type: "string", description: "A short name, at most 120 characters." } as const;
const PROMPT = { type: "string", description: "What is delivered. It has to make sense by itself." } as const;
/**
 * The doubled backslash makes the model see the two characters \n between the lines, as it has to
 * write them inside a JSON string.
 */
const RRULE = {
  type: "string",
  description:
    'Two lines, such as "DTSTART;TZID=Europe/Berlin:20300107T090000\\nRRULE:FREQ=WEEKLY;BYDAY=MO". ' +
    "DTSTART needs a TZID, or Z for UTC. For a single time use FREQ=DAILY;COUNT=1. " +
    "UNTIL is in UTC. MINUTELY and HOURLY take no BY parts.",
} as const;

const output = {
  schema: { type: "json" },
  // The model receives the whole result as one line of JSON. Refusals and errors from runForCaller
  // take the same route, since they are ordinary values.
  render: (_: unknown, value: JsonValue) => [{ type: "text" as const, text: JSON.stringify(value) }],
} as const;

/** Gives agents their scheduled tasks. */
export function apply(ctx: Context): void {
  // Computed once per apply, so a limit that changes later does not show in the description.
  const target = {
    type: "string",
    enum: ["this_session", "new_once", "new"],
    description: targetHelp(ctx.schedule.deliveryLimits().newSessionIntervalSeconds),
  } as const;
  // The module is loaded at the first call of a tool. This works because Caller is imported above
  // as a type; a value import would load it together with the plugin.
  const forCaller = async (execution: ToolExecution, call: (caller: Caller) => Promise<object>): Promise<JsonValue> =>
    (await import("./caller.ts")).runForCaller(ctx, execution, call);

  ctx.tools.register(
    defineTool({
      name: "schedule_create",
      description: "Schedules a prompt, once or repeatedly. Of occurrences that were missed, the latest is delivered.",
      parameters: {
        title: { ...TITLE, required: true },
        prompt: { ...PROMPT, required: true },
        rrule: { ...RRULE, required: true },
        target: { ...target, required: true },
      },
      output,
      execute: (args, execution) => forCaller(execution, (caller) => caller.create(args)),
    }),
  );
  ctx.tools.register(
    defineTool({
      name: "schedule_list",
      description: "Lists scheduled tasks, the next one first.",
      parameters: {
        active: { type: "boolean", description: "True: only active tasks. False: only paused and ended ones." },
        limit: { type: "integer", description: "From 1 through 500; by default 100." },
        offset: { type: "integer" },
      },
      output,
      execute: (args, execution) => forCaller(execution, (caller) => caller.list(args)),
    }),
  );
  ctx.tools.register(
    defineTool({
      name: "schedule_view",
      description: "Shows one scheduled task.",
      parameters: { id: ID },
      output,
      execute: ({ id }, execution) => forCaller(execution, (caller) => caller.view(id)),
    }),
  );
  // Apart from id everything is optional, and an absent argument reaches Caller.edit as undefined.
  // The long help for rrule and target is replaced by a pointer to schedule_create, which keeps
  // the tool definitions short.
  ctx.tools.register(
    defineTool({
      name: "schedule_edit",
      description: "Changes, pauses, resumes or removes a scheduled task. What is left out stays as it is.",
      parameters: {
        id: ID,
        title: TITLE,
        prompt: PROMPT,
        rrule: { type: "string", description: "As in schedule_create." },
        target: { ...target, description: "As in schedule_create." },
        active: { type: "boolean", description: "False pauses; true resumes with the next future occurrence." },
        remove: { type: "boolean", description: "True removes the task." },
      },
      output,
      execute: (args, execution) => forCaller(execution, (caller) => caller.edit(args)),
    }),
  );
}

/**
 * An interval of 300 reads "5 minutes" and one of 90 reads "90 seconds". At 60 or less the clause
 * is omitted, so "1 minutes" cannot appear.
 */
function targetHelp(intervalSeconds: number): string {
  const interval = intervalSeconds % 60 === 0 ? `${intervalSeconds / 60} minutes` : `${intervalSeconds} seconds`;
  return (
    "this_session delivers to this session; new_once delivers to the same new session every time, opened at the first " +
    "delivery; new opens a different new session for every delivery" +
    (intervalSeconds > 60 ? `, at most once every ${interval}` : "") +
    ". New sessions use this session's working directory and preset. With this_session or new_once, a delivery waits " +
    "until the previous one finishes, and only the latest occurrence that passed meanwhile is delivered. Use " +
    "this_session for reminders and for follow-ups to this conversation; use new_once or new for independent work, " +
    "such as a recurring report, and whenever the user asks for a new conversation."
  );
}
