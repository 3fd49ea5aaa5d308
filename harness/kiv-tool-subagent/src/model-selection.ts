/*
 * Decides which model a child may run on, and tells agents what they can choose from.
 * `childOptionsFor` turns a call's request into options or refuses it, and `checkChildRoute` then
 * has the LLM service resolve the route that results, inherited or chosen. `describeModels`
 * answers queries that narrow from providers to models to efforts. It draws on the same
 * `allowedRoutes` as the check of a request, so what it lists and what is accepted agree.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import type {} from "@quorvane-ai/kiv-llm";
import type { ChildOptions } from "@quorvane-ai/kiv-subagent";
import type { Context } from "@quorvane-ai/trellon";
import type { ModelRoute } from "./model-selection-settings.ts";

export interface ModelRequest {
  readonly provider?: string | undefined;
  readonly model?: string | undefined;
  readonly reasoning_effort?: string | undefined;
}

const FIELDS = ["provider", "model", "reasoning_effort"] as const;

/** The options that a call asks for its child. Nothing if it asks for none. */
export function childOptionsFor(
  ctx: Context,
  parent: Agent,
  request: ModelRequest,
  maySelect: boolean,
): ChildOptions | undefined {
  // An empty string isn't undefined, so it counts as a request and ends in a refusal.
  if (FIELDS.every((field) => request[field] === undefined)) return undefined;
  if (!maySelect) throw new Error("child model selection is disabled for this tool instance");
  assertNotEmpty(request);
  const { provider, model, reasoning_effort: effort } = request;
  // Half a route isn't filled up from the parent. An effort alone fails here too, with a message
  // of its own.
  if (provider === undefined || model === undefined) {
    throw new Error(
      effort === undefined
        ? "child LLM `provider` and `model` must be supplied together"
        : "child LLM `reasoning_effort` requires both `provider` and `model`; supply both or omit all three fields",
    );
  }
  assertAllowed(ctx, parent, { provider, model });
  return { provider, model, ...(effort !== undefined && { reasoningEffort: ReasoningEffortId(effort) }) };
}

/** A route or an effort that the child's first request would fail with fails here, before there is a child. */
export async function checkChildRoute(
  ctx: Context,
  parent: Agent,
  requested: ChildOptions | undefined,
  signal: AbortSignal,
): Promise<void> {
  const inherited = parent.model.current();
  // Without a request, the parent's own route is what gets checked.
  const { provider = inherited?.provider, model = inherited?.model } = requested ?? {};
  if (provider === undefined || model === undefined) {
    throw new Error("cannot select child LLM values without an effective provider and model");
  }
  const keepsRoute = provider === inherited?.provider && model === inherited.model;
  // The parent's effort carries over only while the route stays the same, as another model may not
  // offer it. If the parent runs p/a with effort "high" and the call asks for p/b without one, no
  // effort is passed.
  const reasoningEffort = requested?.reasoningEffort ?? (keepsRoute ? inherited.reasoningEffort : undefined);
  // The result isn't used; what counts is that a route that can't be resolved rejects here.
  await ctx.llm.resolveCallConfig({ provider, model, ...(reasoningEffort && { reasoningEffort }) }, signal);
}

/** The providers that a child may be given, the models of one of them, or the efforts of one model. */
export async function describeModels(
  ctx: Context,
  agent: Agent,
  query: ModelRequest,
  signal: AbortSignal,
): Promise<string> {
  assertNotEmpty(query);
  const { provider, model } = query;
  const routes = allowedRoutes(ctx, agent);
  const registered = ctx.llm.listProviders().map(({ id }) => id);
  // Filtering the registered ids leaves out routes whose provider isn't registered, and a provider
  // with three routes isn't named three times.
  const providers = listed(registered.filter((id) => routes.some((route) => route.provider === id)));
  if (provider === undefined) {
    if (model !== undefined) throw new Error("`model` requires `provider`");
    return `Authorized providers: ${providers}`;
  }
  if (!registered.includes(provider)) {
    throw new Error(`LLM provider "${provider}" is not registered; available providers: ${providers}`);
  }
  if (model === undefined) {
    const models = routes.filter((route) => route.provider === provider).map((route) => route.model);
    return `Authorized models of ${provider}: ${listed(models)}`;
  }
  // This comes before the lookup, so a model outside the allowed routes is refused without its
  // details being fetched.
  assertAllowed(ctx, agent, { provider, model });
  const { name, reasoning } = await ctx.llm.resolveModelInfo(provider, model, signal);
  // A model without reasoning information leaves this undefined, and its efforts are listed as
  // "(none)".
  const efforts = reasoning?.efforts.map(({ id }) => (id === reasoning.defaultEffort ? `${id} (default)` : id));
  return `${provider}/${model}: ${name}\nReasoning efforts: ${listed(efforts ?? [])}`;
}

/** The policy of a tree's root holds for all of its members. */
function policyOf(ctx: Context, agent: Agent): readonly ModelRoute[] | undefined {
  // The service is optional. If it is absent, or the root's session has no policy on record, the
  // result is undefined.
  return ctx.get("subagentModelSelection")?.routesOf(ctx.subagents.rootOf(agent).session);
}

function allowedRoutes(ctx: Context, agent: Agent): readonly ModelRoute[] {
  const own = agent.model.current();
  // Only undefined falls back to the agent's current route. An empty policy stays as it is and
  // allows nothing.
  return policyOf(ctx, agent) ?? (own ? [own] : []);
}

function assertAllowed(ctx: Context, agent: Agent, { provider, model }: ModelRoute): void {
  if (allowedRoutes(ctx, agent).some((route) => route.provider === provider && route.model === model)) return;
  // An empty array is truthy, so a policy that allows nothing gets no hint either: the limit to
  // the parent route applies only without a policy.
  const hint = policyOf(ctx, agent)
    ? ""
    : "; without a recorded model-selection policy, explicit selection is limited to the parent route";
  throw new Error(`child LLM route "${provider}/${model}" is not allowed for this Session${hint}`);
}

function assertNotEmpty(request: ModelRequest): void {
  // Undefined fields pass; of several empty ones, the first in the order of FIELDS is named.
  const empty = FIELDS.find((field) => request[field] === "");
  if (empty !== undefined) throw new Error(`child LLM \`${empty}\` must not be empty; omit it instead`);
}

function listed(names: readonly string[]): string {
  return names.join(", ") || "(none)";
}
