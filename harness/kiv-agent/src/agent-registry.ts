import type { SessionId } from "@quorvane-ai/kiv-brand";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { Session } from "@quorvane-ai/kiv-session";
import { type Context, type Fiber, FiberState, Service } from "@quorvane-ai/trellon";
import type { Agent } from "./agent.ts";
import { agentCarrier, agentEvents, emitContained } from "./agent-dispatcher.ts";
import type { AgentSource } from "./agent-events.ts";
import type { AgentFactory, AgentHandle, CreateAgentOptions, ResumeAgentOptions } from "./agent-factory.ts";
import { Initiators } from "./initiators.ts";
import { registerAgentLookups } from "./remote-lookup.ts";
import { type TurnBoundary, turnBoundaryOf } from "./turn-boundary.ts";
import { installTurnArchiveAdmission } from "./turn-archive.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    agents: AgentRegistry;
  }
}

interface Entry {
  readonly agent: Agent;
  announced: boolean;
  announcing: boolean;
  detachRequested: boolean;
}

/** The live agents, by the ids of their sessions, and on whose behalf work runs. */
export class AgentRegistry extends Service {
  private readonly entries = new Map<SessionId, Entry>();
  private readonly initiators = new Initiators();
  private factory: AgentFactory | undefined;
  /** Where the registry itself stands, whoever calls it. */
  private readonly home: Context;

  constructor(ctx: Context) {
    super(ctx, "agents");
    this.home = ctx;
    const lookup = (id: SessionId): Agent | undefined => this.get(id);
    registerAgentLookups(ctx, lookup);
    ctx.on("internal/status", (fiber) => {
      if (fiber.state === FiberState.unloading && isLifecycleAncestor(fiber, ctx.fiber)) this.initiators.close();
    });
    ctx.effect(() => () => this.initiators.dispose(), "agents.initiatorLifecycle()");
    installTurnArchiveAdmission(ctx, lookup);
  }

  get(id: SessionId): Agent | undefined {
    return this.entries.get(id)?.agent;
  }

  list(): Agent[] {
    return Array.from(this.entries.values(), ({ agent }) => agent);
  }

  /** Makes an agent with a session of its own. It belongs to the calling plugin. */
  create(options: CreateAgentOptions): Promise<AgentHandle> {
    return this.mountedFactory().create(this.ctx, options);
  }

  /** Makes an agent for a stored session. It belongs to the calling plugin. */
  resume(options: ResumeAgentOptions): Promise<AgentHandle> {
    return this.mountedFactory().resume(this.ctx, options);
  }

  setFactory(factory: AgentFactory): () => Promise<void> {
    return this.ctx.effect(() => {
      if (this.factory !== undefined) {
        throw new HarnessError("an agent factory is already registered", "AGENT_FACTORY_TAKEN");
      }
      this.factory = factory;
      return () => {
        this.factory = undefined;
      };
    }, "agents.setFactory()");
  }

  /** Enters an agent and announces it. Returns the way to take it out again. */
  async register(agent: Agent, source: AgentSource = "startup", signal?: AbortSignal): Promise<() => void> {
    const detach = this.enter(agent);
    try {
      await this.announce(agent, source, signal);
      return detach;
    } catch (error) {
      detach();
      throw error;
    }
  }

  /** Makes an agent known by its id, and tells nobody yet. Returns the way to take it out again. */
  enter(agent: Agent): () => void {
    const { id, session } = agent;
    if (id !== session.id) throw new Error(`agent id "${id}" does not match session id "${session.id}"`);
    if (this.entries.has(id)) throw new HarnessError(`agent "${id}" is already registered`, "AGENT_EXISTS");
    const entry: Entry = { agent, announced: false, announcing: false, detachRequested: false };
    this.entries.set(id, entry);
    return () => {
      // What was announced to some listeners is announced to all before it ends.
      if (entry.announcing) entry.detachRequested = true;
      else this.leave(entry);
    };
  }

  /** Dispatches "agent/created" for an entered agent. Settles when all listeners are done; a failure ends it. */
  async announce(agent: Agent, source: AgentSource, signal?: AbortSignal): Promise<void> {
    const entry = this.entries.get(agent.id);
    if (entry?.agent !== agent) throw new Error(`agent "${agent.id}" is not live in this registry`);
    if (entry.announced) throw new Error(`agent "${agent.id}" was already announced`);
    entry.announced = true;
    entry.announcing = true;
    try {
      const payload = signal === undefined ? { source } : { source, signal };
      await agentEvents(this.home, agent).serial("agent/created", payload);
    } finally {
      entry.announcing = false;
      if (entry.detachRequested) this.leave(entry);
    }
  }

  /** Runs an operation on behalf of an agent. Everything that it awaits knows the agent too. */
  withInitiator<Result>(agent: Agent, operation: () => Result): Result {
    return this.initiators.runWithInitiator(agent, operation);
  }

  /** Runs an operation on nobody's behalf, as background work does that an agent only happened to cause. */
  withoutInitiator<Result>(operation: () => Result): Result {
    return this.initiators.runWithoutInitiator(operation);
  }

  currentInitiator(): Agent | undefined {
    return this.initiators.current();
  }

  turnBoundaryOf(session: Session): TurnBoundary {
    return turnBoundaryOf(session);
  }

  private leave(entry: Entry): void {
    const { agent } = entry;
    if (this.entries.get(agent.id) !== entry) return;
    this.entries.delete(agent.id);
    emitContained(this.home, [agentCarrier(agent), "agent/disposed", { agent }], `agent "${agent.id}": agent/disposed`);
  }

  private mountedFactory(): AgentFactory {
    if (this.factory !== undefined) return this.factory;
    throw new HarnessError("no agent can be made: the agent loop is not mounted", "AGENT_FACTORY_MISSING");
  }
}

/** Whether one fiber ends with the other. */
function isLifecycleAncestor(ancestor: Fiber, fiber: Fiber): boolean {
  for (let current = fiber; ; current = current.parent.fiber) {
    if (current === ancestor) return true;
    if (current.runtime === undefined) return false;
  }
}
