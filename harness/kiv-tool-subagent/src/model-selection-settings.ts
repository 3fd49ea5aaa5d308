/*
 * Keeps on record, for each session, which model routes its subagents may be given. The setting is
 * validated and written to the session as a plugin record when an agent starts; a projection turns
 * these records back into a list of routes; and the `subagentModelSelection` service answers from
 * that projection. The service doesn't consult the setting itself, so a session keeps to what it
 * has on record.
 */
import { delegationDepthOf } from "@quorvane-ai/kiv-agent";
import { appendPluginRecord, pluginRecordOf, type Session } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { deepEqualJson, isJsonObject } from "@quorvane-ai/kiv-util-values";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";

export interface ModelRoute {
  readonly provider: string;
  readonly model: string;
}

declare module "@quorvane-ai/trellon" {
  interface Context {
    /** The routes that a session's children may be given. Nothing: it has no policy on record. */
    subagentModelSelection: { routesOf(session: Session): readonly ModelRoute[] | undefined };
  }
}

const RECORD_TYPE = "plugin:subagent-model-selection/policy";

/** Null stands for no policy. */
type RecordedRoutes = readonly ModelRoute[] | null;

/**
 * Null and an empty array differ: null means that there is no policy, while [] is a policy that
 * allows no route.
 */
const parseRecord = (value: unknown): RecordedRoutes => (value === null ? null : parseRoutes(value));

const policyProjection: ProjectionDefinition<RecordedRoutes> = {
  key: "subagentModelSelection",
  stateVersion: 1,
  stateSchema: { parse: parseRecord },
  init: () => null,
  apply(state, event) {
    const record = pluginRecordOf(event);
    // Other events leave the state alone. A policy record replaces it whole, so the last one
    // holds.
    if (record?.type !== RECORD_TYPE) return state;
    try {
      // Data that isn't an object yields undefined, which `parseRoutes` refuses, so it ends in the
      // catch as well.
      return parseRecord(isJsonObject(record.data) ? record.data.routes : undefined);
    } catch {
      // A record that can't be read allows nothing.
      return [];
    }
  },
};

export const SubagentModelSelectionConfig = Schema.object({
  routes: Schema.any()
    .volatile()
    .description("The routes that a child may be given, each with `provider` and `model`. By default its parent's."),
}).default({});

export const name = "subagent-model-selection-settings";
export const inject = ["sessionProjections"];
export { SubagentModelSelectionConfig as Config };

/** Records the setting in each session as its agent starts. A change holds from a session's next start on. */
export async function apply(ctx: Context, { routes }: Resolved<typeof SubagentModelSelectionConfig>): Promise<void> {
  // The setting is read anew at each call, so an agent that starts later meets its current value.
  const configured = (): RecordedRoutes => parseRecord(routes.get() ?? null);
  // A wrong setting fails the start, and not the first session.
  configured();
  const policies = await ctx.sessionProjections.register(policyProjection);
  ctx.on("agent/created", ({ agent }) => {
    // Only an agent at depth 0 writes the record, since the policy is looked up in the session of
    // the tree's root. If the record already equals the setting, starting again adds nothing.
    if (delegationDepthOf(agent) > 0 || deepEqualJson(policies.stateOf(agent.session), configured())) return;
    appendPluginRecord(agent.session, RECORD_TYPE, { routes: configured() });
  });
  ctx.provide("subagentModelSelection", { routesOf: (session: Session) => policies.stateOf(session) ?? undefined });
}

function parseRoutes(value: unknown): ModelRoute[] {
  if (!Array.isArray(value)) throw new Error("subagent model selection requires an array of routes");
  const routes: ModelRoute[] = [];
  for (const entry of value) {
    // An entry that isn't an object leaves both fields undefined, so the check below refuses it
    // too.
    const { provider, model } = isJsonObject(entry) ? entry : {};
    if (typeof provider !== "string" || typeof model !== "string" || provider === "" || model === "") {
      throw new Error("subagent model selection requires non-empty provider and model ids");
    }
    // Both fields have to match for a repeat: one provider may appear with several models.
    if (routes.some((route) => route.provider === provider && route.model === model)) {
      throw new Error(`subagent model selection repeats route "${provider}/${model}"`);
    }
    // Just these two fields are copied, so further keys of an entry don't get into the record.
    routes.push({ provider, model });
  }
  return routes;
}
