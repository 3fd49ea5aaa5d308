import { errorChain } from "@quorvane-ai/kiv-llm";
import { type ScopeCarrier, scopeTarget } from "@quorvane-ai/kiv-scope";
import { isPromiseLike } from "@quorvane-ai/kiv-util-values";
import type { Context, Listener } from "@quorvane-ai/trellon";
import type { Agent } from "./agent.ts";
import type { AgentEvents } from "./agent-events.ts";

type Name = keyof AgentEvents;
type Payload<Event extends Name> = Omit<Parameters<AgentEvents[Event]>[0], "agent">;
/** Those that wait for an answer: their listeners get a `next`. */
type Question = { [Event in Name]: Parameters<AgentEvents[Event]>["length"] extends 1 ? never : Event }[Name];
type Answer<Event extends Question> = ReturnType<AgentEvents[Event]>;

/** Dispatches the events of one agent. Each payload gets the agent. */
export interface AgentDispatcher {
  /** Waits for nobody. Listeners that fail are logged. */
  emit<Event extends Exclude<Name, Question>>(name: Event, payload: Payload<Event>): void;
  /** Runs the listeners one after another. The first failure ends it. */
  serial<Event extends Exclude<Name, Question>>(name: Event, payload: Payload<Event>): Promise<void>;
  /** Asks the listeners, the first one first. `inner` answers when all of them pass the question on. */
  waterfall<Event extends Question>(name: Event, payload: Payload<Event>, inner: () => Answer<Event>): Answer<Event>;
}

const carriers = new WeakMap<Agent, ScopeCarrier>();

/** The target of all events of an agent. */
export function agentCarrier(agent: Agent): ScopeCarrier {
  const known = carriers.get(agent);
  if (known !== undefined) return known;
  const carrier = scopeTarget(agent, agent);
  carriers.set(agent, carrier);
  return carrier;
}

export function agentEvents(ctx: Context, agent: Agent, carrier: ScopeCarrier = agentCarrier(agent)): AgentDispatcher {
  // The types above say which payload belongs to which name.
  const events = ctx.events as unknown as {
    serial(...input: unknown[]): Promise<void>;
    waterfall(...input: unknown[]): never;
  };
  return {
    emit: (name, payload) => emitContained(ctx, [carrier, name, { ...payload, agent }], `agent event "${name}"`),
    serial: (name, payload) => events.serial(carrier, name, { ...payload, agent }),
    waterfall: (name, payload, inner) => events.waterfall(carrier, name, { ...payload, agent }, inner),
  };
}

/**
 * Calls every listener of a dispatch, whatever the others do, and waits for none. `input` is what `emit` would take;
 * `subject` begins the warnings.
 */
export function emitContained(ctx: Context, input: unknown[], subject: string): void {
  const warn = (what: string, error: unknown): void =>
    ctx.logger.warn("%s", `${subject} listener ${what}: ${errorChain(error)}`);
  let listeners: Listener[];
  try {
    listeners = ctx.events.dispatch("emit", input);
  } catch (error) {
    // Whoever watches all dispatches has refused this one.
    warn("threw", error);
    return;
  }
  for (const listener of listeners) {
    try {
      // The dispatch has left in `input` what listeners are called with.
      const result = listener(...input);
      if (isPromiseLike(result)) result.then(undefined, (error: unknown) => warn("rejected", error));
    } catch (error) {
      warn("threw", error);
    }
  }
}
