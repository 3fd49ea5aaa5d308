import type { SessionId } from "@quorvane-ai/kiv-brand";
import type { Session, SessionMeta } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import type { AgentSource } from "./agent-events.ts";
import type { Agent, AgentOptions } from "./agent.ts";

interface AgentSetup {
  readonly agentOptions?: AgentOptions;
  /** Ends the creation. The agent that came of it is not touched any more. */
  readonly signal?: AbortSignal;
  /** Prepares the agent before "agent/created" is dispatched. Its session takes events already. */
  readonly setup?: (agentCtx: Context, agent: Agent) => unknown;
}

export interface NewSession {
  readonly sessionId: SessionId;
  /** What the header of the new session holds. */
  readonly meta?: SessionMeta;
}

/** A session that was prepared and not published, such as a fork. */
export interface PreparedSession {
  readonly session: Session;
}

export type CreateAgentOptions = AgentSetup & {
  /** What listeners are told of the agent's origin. By default "startup". */
  readonly source?: AgentSource;
} & (NewSession | PreparedSession);
export type ResumeAgentOptions = AgentSetup & { readonly resumeSessionId: SessionId };

/** A published agent, and the way to end it with its session. */
export interface AgentHandle {
  readonly agent: Agent;
  /** Settles when the agent has stopped and its log is stored. All calls share one disposal. */
  readonly dispose: () => Promise<void>;
}

/** What makes agents. They belong to the owner's plugin and end with it at the latest. */
export interface AgentFactory {
  create(owner: Context, options: CreateAgentOptions): Promise<AgentHandle>;
  resume(owner: Context, options: ResumeAgentOptions): Promise<AgentHandle>;
}
