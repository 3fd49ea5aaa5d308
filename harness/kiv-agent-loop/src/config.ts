/*
 * Defines the configuration of the loop and turns its entries into what the rest of the loop works
 * with. A launcher's choice is merged into an entry first, then all entries are checked against
 * each other, and later each is split into session identity, agent options and session metadata.
 * The functions are pure and leave the entries they get unchanged.
 */
import type { AgentOptions } from "@quorvane-ai/kiv-agent";
import { ReasoningEffortId, SessionId } from "@quorvane-ai/kiv-brand";
import type { SessionMeta } from "@quorvane-ai/kiv-session";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

const ConfiguredAgent = Schema.object({
  id: Schema.string().required().description("Names the agent in messages and for launchers."),
  sessionId: Schema.string().description("The session to go on with. It is made on first use."),
  resumeSessionId: Schema.string().description("The stored session to go on with. It has to be there."),
  provider: Schema.string().description("The route of the model."),
  model: Schema.string(),
  reasoningEffort: Schema.string(),
  maxTokens: Schema.natural().min(1).description("The most tokens that one answer may have."),
  subagentDepth: Schema.natural().description("How many delegations lie above the agent."),
  cwd: Schema.string().description("The working directory of a new session, as an absolute path."),
  agentPreset: Schema.string().description("The preset that a new session runs with."),
});

/**
 * Without any configuration there are no agents, and the limit is 8 tool calls.
 */
export const Config = Schema.object({
  agents: Schema.array(ConfiguredAgent.required()).default([]).description("Agents that are there from the start."),
  maxParallelToolCalls: Schema.natural()
    .min(1)
    .default(8)
    .description("How many tool calls of a step may run at once, among those that can run beside others."),
}).default({});

export type AgentLoopConfig = Resolved<typeof Config>;
export type ConfiguredAgent = AgentLoopConfig["agents"][number];

/** A session that a launcher chose for a configured agent. */
export interface ConfiguredAgentIdentity {
  readonly id: string;
  /** The session has to be there already. */
  readonly resume: boolean;
}

/** The name under which a launcher provides identities, by the ids of configured agents. */
export const CONFIGURED_AGENT_IDENTITIES_KEY = "configuredAgentIdentities";
export type ConfiguredAgentIdentities = ReadonlyMap<string, ConfiguredAgentIdentity>;

/** The session that a configured agent must have. */
export interface ExactIdentity {
  readonly id: SessionId;
  /**
   * If false, the session is resumed where it is stored and created otherwise.
   */
  readonly mustExist: boolean;
}

export function withLauncherIdentity(agent: ConfiguredAgent, identities?: ConfiguredAgentIdentities): ConfiguredAgent {
  const identity = identities?.get(agent.id);
  if (identity === undefined) return agent;
  // Both fields go, whichever the launcher sets, so its choice can't end up beside a configured
  // one. With the identity { id: "s2", resume: true }, an agent with sessionId "s1" keeps no
  // sessionId and gets resumeSessionId "s2".
  const { sessionId: _, resumeSessionId: __, ...others } = agent;
  return identity.resume ? { ...others, resumeSessionId: identity.id } : { ...others, sessionId: identity.id };
}

/** None for an agent that starts with a new session each time. */
export function exactIdentityOf({ sessionId, resumeSessionId }: ConfiguredAgent): ExactIdentity | undefined {
  // With both fields set this one would win, but assertDistinctIdentities rejects such an agent.
  if (resumeSessionId) return { id: SessionId(resumeSessionId), mustExist: true };
  return sessionId ? { id: SessionId(sessionId), mustExist: false } : undefined;
}

/** Throws if agents contradict themselves or each other. */
export function assertDistinctIdentities(agents: readonly ConfiguredAgent[]): void {
  // From session id to the agent that claimed it first, for the error message.
  const owners = new Map<string, string>();
  for (const agent of agents) {
    if (agent.sessionId && agent.resumeSessionId) {
      throw new Error(`agent "${agent.id}": sessionId and resumeSessionId are mutually exclusive`);
    }
    const identity = exactIdentityOf(agent);
    // Agents without a fixed session get a random id at their start, so there is nothing to
    // compare.
    if (identity === undefined) continue;
    // Only the id counts, not how it was given: sessionId "s1" on one agent clashes with
    // resumeSessionId "s1" on another, because both would write to the same session.
    const owner = owners.get(identity.id);
    if (owner !== undefined) {
      throw new Error(`agents "${owner}" and "${agent.id}" use duplicate exact session identity "${identity.id}"`);
    }
    owners.set(identity.id, agent.id);
  }
}

export function agentOptionsOf(agent: ConfiguredAgent): AgentOptions {
  const { provider, model, reasoningEffort, maxTokens, subagentDepth } = agent;
  // Unset fields are left out instead of being passed as undefined. That goes for a subagentDepth
  // of 0 too, while maxTokens is at least 1 by the schema.
  return {
    ...(provider && { provider }),
    ...(model && { model }),
    ...(reasoningEffort && { reasoningEffort: ReasoningEffortId(reasoningEffort) }),
    ...(maxTokens && { maxTokens }),
    ...(subagentDepth && { subagentDepth }),
  };
}

export function sessionMetaOf({ cwd, agentPreset }: ConfiguredAgent): SessionMeta {
  return { ...(cwd && { cwd }), ...(agentPreset && { agentPreset }) };
}
