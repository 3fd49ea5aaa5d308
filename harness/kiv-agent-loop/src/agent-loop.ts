/*
 * Mounts the agent loop as a service: it registers the projections that agents read their state
 * from, installs the agent factory, and starts the configured agents. The constructor settles
 * which session each configured agent gets, before anything runs. All agents share one
 * surroundings object, whose signal and list of teardowns let the loop end them together.
 */
import { type Agent, type AgentOptions, inboxProjection, modelSelectionProjection } from "@quorvane-ai/kiv-agent";
import type { SessionId } from "@quorvane-ai/kiv-brand";
import type { SessionMeta } from "@quorvane-ai/kiv-session";
import { type Context, DisposableList, Service } from "@quorvane-ai/trellon";
import {
  type AgentLoopConfig,
  assertDistinctIdentities,
  Config,
  CONFIGURED_AGENT_IDENTITIES_KEY,
  type ConfiguredAgent,
  type ConfiguredAgentIdentities,
  withLauncherIdentity,
} from "./config.ts";
import { startConfiguredAgent } from "./configured-agents.ts";
import { createAgentFactory } from "./agent-factory.ts";
import type { LoopSurroundings } from "./react-loop-agent.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    agentLoop: AgentLoop;
  }
}

/** Makes the agents, and starts those of its configuration. They all end with it. */
export class AgentLoop extends Service {
  static readonly inject = ["agents", "llm", "sessionProjections", "sessions", "systemPrompt", "tools"];
  static readonly Config = Config;

  private readonly configured: readonly ConfiguredAgent[];
  private readonly maxParallelToolCalls: number;

  constructor(ctx: Context, { agents, maxParallelToolCalls }: AgentLoopConfig) {
    super(ctx, "agentLoop");
    const identities = ctx.get(CONFIGURED_AGENT_IDENTITIES_KEY) as ConfiguredAgentIdentities | undefined;
    // Launcher identities go in before the check, since they can cause a clash or remove one.
    this.configured = agents.map((agent) => withLauncherIdentity(agent, identities));
    assertDistinctIdentities(this.configured);
    this.maxParallelToolCalls = maxParallelToolCalls;
  }

  override async *[Service.init](): AsyncGenerator<() => unknown, void, undefined> {
    const { ctx, maxParallelToolCalls } = this;
    const ending = new AbortController();
    const surroundings: LoopSurroundings = {
      ctx,
      maxParallelToolCalls,
      selections: await ctx.sessionProjections.register(modelSelectionProjection),
      inboxes: await ctx.sessionProjections.register(inboxProjection),
      ended: ending.signal,
      agentEnds: new DisposableList(),
    };
    // Handed over before the factory is installed, so the cleanup is there before the first agent
    // can be made.
    yield async () => {
      // The abort comes first: starts still under way give up, and then the agents already in the
      // list are ended side by side.
      ending.abort(new Error("the agent loop is shutting down"));
      await Promise.all(surroundings.agentEnds.clear().map((end) => end()));
    };
    const factory = createAgentFactory(surroundings);
    ctx.agents.setFactory(factory);
    const site = { ctx, factory, ended: ending.signal };
    // Not awaited, so a slow start holds up neither the mount nor the other agents.
    // startConfiguredAgent catches failed starts itself.
    for (const agent of this.configured) void startConfiguredAgent(site, agent);
  }

  /** Makes an agent with a new session. It belongs to the calling plugin. */
  async create(id: SessionId, agentOptions: AgentOptions = {}, meta: SessionMeta = {}): Promise<Agent> {
    const { agent } = await this.ctx.agents.create({ sessionId: id, agentOptions, meta });
    return agent;
  }
}
