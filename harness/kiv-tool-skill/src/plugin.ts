/*
 * Before a step that leads to a model request, this plugin appends the catalog, if it is due, and
 * then the instructions of skills that the user named. After a compaction it adds the catalog
 * again if the model would otherwise lose it. Both handlers let the rest of the chain run first
 * and extend its result.
 */
import { type Agent, leadsToRequest } from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-compaction";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type { Context } from "@quorvane-ai/trellon";
import { CATALOG_KIND, catalogHistory, catalogsProjection, dueCatalog } from "./catalog.ts";
import { invokedSkills } from "./invocation.ts";
import { SKILL_TOOL, skillTool } from "./skill-tool.ts";

export const name = "tool-skill";
export const inject = ["sessionProjections", "skills", "tools", "workingDirectory"];

/** Tells models which skills there are, lets them load one, and adds those that a user calls up. */
export async function apply(ctx: Context): Promise<void> {
  const catalogs = await ctx.sessionProjections.register(catalogsProjection);
  ctx.tools.register(skillTool(ctx));

  const catalogFor = async (agent: Agent, signal: AbortSignal): Promise<UserMessage[]> => {
    // The catalog tells the model to use the skill tool, so an agent without that tool gets none.
    if (!ctx.tools.get(SKILL_TOOL, agent)) return [];
    const { session } = agent;
    const snapshot = await ctx.skills.snapshot({ scope: agent, cwd: ctx.workingDirectory.get(session), signal });
    const message = dueCatalog(snapshot, catalogHistory(catalogs.stateOf(session), session));
    return message ? [message] : [];
  };

  ctx.on("agent/pre-step", async (event, next) => {
    const decision = await next();
    // A rejected step, or one that makes no request, is passed on untouched.
    if (decision.kind === "reject" || !leadsToRequest(event, decision.messages)) return decision;
    const added = [...(await catalogFor(event.agent, event.signal)), ...(await invokedSkills(ctx, event))];
    return added.length === 0 ? decision : { ...decision, messages: [...decision.messages, ...added] };
  });

  ctx.on("compaction/restore-context", async ({ agent, entering, signal }, next) => {
    const restored = await next();
    // A catalog among the entering messages is not yet in the history that catalogFor consults, so
    // without this check a second copy would be added.
    if (entering.some(({ source }) => source.kind === CATALOG_KIND)) return restored;
    return [...restored, ...(await catalogFor(agent, signal))];
  });
}
