/*
 * Registers three tools with which a model reads, creates and updates its session's goal. The
 * parameter tables serve twice, as the schemas of the tools and as the source of the argument
 * types that the handlers in goal-calls.ts use. The setting blockedAfter also goes two ways: into
 * the description that the model reads and into updateGoal, which enforces it.
 */
import { type ArgumentsOf, defineTool } from "@quorvane-ai/kiv-tools";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";

export const name = "tool-goal";
/**
 * The services reached through ctx: apply registers with tools, the handlers change goals, and the
 * check of the caller looks into agents.
 */
export const inject = ["agents", "goals", "tools"];

/**
 * The minimum of 1 rules out 0, and the outer default lets the plugin load without any
 * configuration, with 3 rounds.
 */
export const Config = Schema.object({
  blockedAfter: Schema.natural().min(1).default(3).description("The first round in which the model may give up."),
}).default({});

const CREATE = {
  objective: { type: "string", required: true, description: "What has to be achieved." },
  max_goal_rounds: { type: "integer", description: "The most rounds to spend on it, if the user has named a limit." },
} as const;

/**
 * Which optional fields matter depends on the action, which this table can't express; updateGoal
 * itself insists on blocked_reason. The const assertion keeps the action names as literal types,
 * and updateGoal needs those to use an action as a method name.
 */
const UPDATE = {
  goal_id: { type: "string", required: true, description: "From get_goal." },
  revision: { type: "integer", required: true, description: "The current revision, from get_goal." },
  action: { type: "string", required: true, enum: ["edit", "pause", "resume", "complete", "blocked"] },
  objective: { type: "string", description: "For edit: the new objective." },
  max_goal_rounds: { type: "integer", description: "For edit: the new limit, including the rounds that are used." },
  blocked_reason: { type: "string", description: "For blocked: the concrete condition." },
} as const;

export type CreateArguments = ArgumentsOf<typeof CREATE>;
export type UpdateArguments = ArgumentsOf<typeof UPDATE>;

const output = {
  schema: { type: "json" },
  render: (_: unknown, value: JsonValue) => [{ type: "text" as const, text: JSON.stringify(value) }],
} as const;

/** Lets the model read, set and end its session's goal. */
export function apply(ctx: Context, { blockedAfter }: Resolved<typeof Config>): void {
  // The handlers load with the first call, and later calls get the same module from the cache.
  // That module imports only types from here, so there is no cycle at run time.
  const calls = () => import("./goal-calls.ts");
  ctx.tools.register(
    defineTool({
      name: "get_goal",
      description: "Reads this session's goal, with the id and revision that update_goal needs.",
      parameters: {},
      output,
      execute: async (_, execution) => (await calls()).getGoal(ctx, execution),
    }),
  );
  ctx.tools.register(
    defineTool({
      name: "create_goal",
      description:
        "Sets a goal that you then pursue over many turns, one round a turn. " +
        "Only when a human asks for long-running work, not for what one turn can do.",
      parameters: CREATE,
      output,
      execute: async (args, execution) => (await calls()).createGoal(ctx, args, execution),
    }),
  );
  ctx.tools.register(
    defineTool({
      name: "update_goal",
      description: `Changes this session's goal. edit, pause and resume need a direct human request. ${guidance(blockedAfter)}`,
      parameters: UPDATE,
      output,
      execute: async (args, execution) => (await calls()).updateGoal(ctx, args, execution, blockedAfter),
    }),
  );
}

/**
 * The number here has to be the one that updateGoal gets, or the model would be told another
 * threshold than the one applied. The code compares only the count of started rounds; that the
 * condition is the same throughout is asked of the model in this text alone.
 */
function guidance(blockedAfter: number): string {
  return `create_goal may infer goal intent from a direct human request in any language. After session resume or fork, an active goal is disarmed: when a human asks to continue or resume in any wording or language, use update_goal action resume to rearm it. Mark complete only when the objective is actually achieved. Mark blocked only after the same blocking condition persists for at least ${blockedAfter} consecutive goal rounds, and report that concrete condition in blocked_reason; difficulty, uncertainty, or useful remaining work is not blocked.`;
}
