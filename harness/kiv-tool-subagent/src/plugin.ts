/*
 * Registers the tools through which an agent starts children, writes to them, stops them and lists
 * them, and one more that lists model routes if agents may choose them. The tools here are
 * declarations: each `execute` loads `calls.ts` when it runs and hands on the context, the
 * arguments and the execution. The whole configuration goes only to `startSubagent`. This code
 * itself reads just `modelSelection`, which decides both the route parameters of `subagent` and
 * whether `list_subagent_models` exists, so the two can't get out of step.
 */
import type {} from "@quorvane-ai/kiv-subagent";
import { defineTool } from "@quorvane-ai/kiv-tools";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";

export const name = "tool-subagent";
export const inject = ["llm", "subagents", "tools"];
/**
 * The outer default lets the plugin load with no configuration at all; `maxDepth` is then 2 and
 * `modelSelection` is true.
 */
export const Config = Schema.object({
  maxDepth: Schema.natural().default(2).description("How many delegations may lie between a person and a child."),
  modelSelection: Schema.boolean().default(true).description("Lets agents name the model of a child."),
  persona: Schema.string().description("Who children are, in place of the deployment's persona prefix."),
  allowTools: Schema.array(Schema.string().required()).description("The only tools that children get."),
  denyTools: Schema.array(Schema.string().required()).description("Tools that children don't get."),
}).default({});

export type SubagentToolConfig = Resolved<typeof Config>;

/**
 * Shared by `send_message` and `interrupt_agent`, so that an address is described in the same way
 * for both.
 */
const AGENT = {
  type: "string",
  required: true,
  description: '"lead" for the root, a path from the root such as "research/sources", or a session id.',
} as const;

/**
 * None of these is marked as required, because the schema can't say that they belong together. A
 * call that gives `model` without `provider` fits the schema and is turned down when the tool is
 * called.
 */
const MODEL_PARAMETERS = {
  provider: { type: "string", description: "With `model`: another route than yours. See list_subagent_models." },
  model: { type: "string" },
  reasoning_effort: { type: "string", description: "Needs `provider` and `model`." },
} as const;

const output = {
  schema: { type: "string" },
  // The calls return finished text, so the value goes to the model unchanged, as a single block.
  render: (_: unknown, text: string) => [{ type: "text" as const, text }],
} as const;

/** Lets agents start children, talk to them and stop them. */
export function apply(ctx: Context, config: SubagentToolConfig): void {
  // The import runs at the first call of a tool, not when the plugin loads, and later calls get
  // the same module from the cache. If it can't be loaded, the tool call fails and the
  // registration doesn't.
  const calls = () => import("./calls.ts");
  ctx.tools.register(
    defineTool({
      name: "subagent",
      description:
        "Starts a subagent in the background and answers at once. It shares your files and permissions, but can't ask " +
        "the user. Its closing message reaches you as a notice: don't poll, work on or end your turn to wait for it.",
      parameters: {
        description: { type: "string", required: true, description: "What it does, in a few words." },
        prompt: { type: "string", required: true, description: "Its task, with all that it has to know." },
        name: { type: "string", description: "To address it by: lowercase letters, digits and hyphens, at most 32." },
        fork: { type: "boolean", description: "True: it begins with your finished turns, without the present one." },
        // All three are optional, so the type of the arguments holds without them too.
        ...((config.modelSelection ? MODEL_PARAMETERS : {}) as typeof MODEL_PARAMETERS),
      },
      output,
      // Several children may be started side by side. `send_message` and `interrupt_agent` make no
      // such promise.
      isConcurrencySafe: () => true,
      execute: async (args, execution) => (await calls()).startSubagent(ctx, config, args, execution),
    }),
  );
  ctx.tools.register(
    defineTool({
      name: "send_message",
      description: "Sends a message to another agent of your tree. One that has finished goes on, with its history.",
      parameters: { agent: AGENT, message: { type: "string", required: true } },
      output,
      execute: async (args, execution) => (await calls()).sendMessage(ctx, args, execution),
    }),
  );
  ctx.tools.register(
    defineTool({
      name: "interrupt_agent",
      description: "Stops the turn of an agent below you. A message makes it go on.",
      parameters: { agent: AGENT },
      output,
      execute: async ({ agent }, execution) => (await calls()).interruptAgent(ctx, agent, execution),
    }),
  );
  ctx.tools.register(
    defineTool({
      name: "list_agents",
      description: "Lists the agents of your tree, and whether they are working.",
      parameters: {},
      output,
      isConcurrencySafe: () => true,
      execute: async (_, execution) => (await calls()).listAgents(ctx, execution),
    }),
  );
  // This has to stay below the tools that are always offered: whatever is registered after it is
  // missing when `modelSelection` is false.
  if (!config.modelSelection) return;
  ctx.tools.register(
    defineTool({
      name: "list_subagent_models",
      description:
        "Inspect the routes available for explicit subagent model selection. No arguments: authorized providers. " +
        "`provider`: that provider's authorized models. `provider` + `model`: that model and its reasoning efforts. " +
        "Query when choosing an explicit child route or reasoning effort. Omit optional fields rather than sending " +
        "empty strings.",
      parameters: {
        provider: { type: "string", description: "Registered LLM provider id." },
        model: { type: "string", description: "Exact model id; requires provider." },
      },
      output,
      isConcurrencySafe: () => true,
      execute: async (args, execution) => (await calls()).listModels(ctx, args, execution),
    }),
  );
}
