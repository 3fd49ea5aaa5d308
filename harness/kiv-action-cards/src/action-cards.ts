import { type Agent, leadsToRequest, type PreStep, type PreStepDecision } from "@quorvane-ai/kiv-agent";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type {} from "@quorvane-ai/kiv-sandbox-policy";
import { appendPluginRecord, type Session } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { type Context, Service } from "@quorvane-ai/trellon";
import type { ActionCardKind, ActionOutcome, CardDecision, CardProposal, CardView, VerbPolicy } from "./card.ts";
import { proposeTool, reportOf } from "./model-side.ts";
import { cardProjection, type CardState, DECISION_RECORD } from "./projection.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    actionCards: ActionCards;
  }
}

const DERIVED_PHASES = new Set(["proposed"]);
/** After these, a card can be neither performed nor dismissed. */
const FINAL_PHASES = new Set(["dismissed", "enabled", "already-enabled", "installed"]);

const settled = (decision: CardDecision): ActionOutcome => ({ status: "settled", decision });
const refused = (reason: string): ActionOutcome => ({ status: "refused", reason });

/** Proposals that a model puts before the person as buttons. All that is known of them is in the session's log. */
export class ActionCards extends Service {
  static readonly inject = ["agents", "sessionProjections", "tools"];

  private readonly kinds = new Map<string, ActionCardKind>();
  /** Work that a kind began may end after the kind has left, and its decision still has to be recorded. */
  private readonly retired = new Map<string, ActionCardKind>();
  private readonly running = new Map<string, Promise<ActionOutcome>>();
  /** There from the activation on. */
  declare private cards: ProjectionHandle<CardState>;

  constructor(ctx: Context) {
    super(ctx, "actionCards");
  }

  override async [Service.init](): Promise<void> {
    const { ctx, kinds } = this;
    this.cards = await ctx.sessionProjections.register(cardProjection);
    ctx.tools.register(proposeTool(kinds), { when: (agent) => kinds.size > 0 && this.isLiveRoot(agent) });
    ctx.on("agent/pre-step", async (step, next) => this.withReport(step, await next()));
  }

  /** Adds a kind of card for as long as the calling plugin lives. */
  register(kind: ActionCardKind): () => Promise<void> {
    const { action } = kind;
    if (this.kinds.has(action)) throw new Error(`action-cards: action "${action}" is already registered`);
    return this.ctx.effect(() => {
      this.kinds.set(action, kind);
      return () => {
        this.kinds.delete(action);
        this.retired.set(action, kind);
      };
    }, `actionCards.register(${action})`);
  }

  kindOf(action: string): ActionCardKind | undefined {
    return this.kinds.get(action);
  }

  /** The records have no prototype, so any call id can be looked up in them. */
  view(session: Session): CardView {
    const { proposals, decisions } = this.cards.stateOf(session);
    return { proposals: withoutPrototype(proposals), decisions: withoutPrototype(decisions) };
  }

  /** The model learns of the decision with the agent's next request. */
  record(agent: Agent, { callId, action, phase, data }: CardDecision): void {
    if (!this.knownKind(action)) {
      throw new Error(`action-cards: cannot record a decision for unregistered action "${action}"`);
    }
    if (DERIVED_PHASES.has(phase)) {
      throw new Error(`action-cards: phase "${phase}" is derived from the log and cannot be recorded`);
    }
    appendPluginRecord(agent.session, DECISION_RECORD, { callId, action, phase, ...(data !== undefined && { data }) });
  }

  perform(
    agent: Agent,
    kind: ActionCardKind,
    proposal: CardProposal,
    verb: string,
    policy: VerbPolicy,
    payload?: JsonValue,
  ): Promise<ActionOutcome> {
    const { session } = agent;
    return this.coalesce(agent, proposal.callId, async () => {
      const refusal = await this.reconciled(agent, kind, proposal, verb);
      if (refusal) return refusal;
      const current = this.view(session).decisions[proposal.callId];
      if (current && FINAL_PHASES.has(current.phase)) return settled(current);
      if (policy.writes && this.ctx.get("sandboxPolicy")?.resolve({ session }).mode === "read-only") {
        return refused("read-only");
      }
      return kind.act(agent, proposal, verb, payload);
    });
  }

  /** A card whose kind has left can be dismissed only while it has no decision. */
  dismiss(
    agent: Agent,
    kind: ActionCardKind | undefined,
    proposal: CardProposal,
    payload?: JsonValue,
  ): Promise<ActionOutcome> {
    const { callId, action } = proposal;
    return this.coalesce(agent, callId, async () => {
      const refusal = await this.reconciled(agent, kind, proposal, "dismiss");
      if (refusal) return refusal;
      const current = this.view(agent.session).decisions[callId];
      if (current && (FINAL_PHASES.has(current.phase) || !kind?.openPhases.includes(current.phase))) {
        return settled(current);
      }
      const data = kind?.dismissal?.(proposal, payload);
      const decision = { callId, action, phase: "dismissed", ...(data !== undefined && { data }) };
      this.record(agent, decision);
      return settled(decision);
    });
  }

  /** A card has one operation at a time: a second click gets the outcome of the first. */
  private coalesce(agent: Agent, callId: string, run: () => Promise<ActionOutcome>): Promise<ActionOutcome> {
    const key = JSON.stringify([agent.id, callId]);
    const operation =
      this.running.get(key) ?? this.ctx.agents.withInitiator(agent, run).finally(() => this.running.delete(key));
    this.running.set(key, operation);
    return operation;
  }

  /** Brings the card up to date. Answers with a refusal when the verb must not go on. */
  private async reconciled(
    agent: Agent,
    kind: ActionCardKind | undefined,
    proposal: CardProposal,
    verb: string,
  ): Promise<ActionOutcome | undefined> {
    try {
      await kind?.reconcile?.(agent, proposal);
    } catch (error) {
      this.ctx.logger.warn("Cannot reconcile action card %s before %s: %s", proposal.callId, verb, errorChain(error));
      return refused("unavailable");
    }
    return this.isLiveRoot(agent) ? undefined : refused("not-live-root");
  }

  private isLiveRoot(agent: Agent): boolean {
    return this.ctx.agents.get(agent.id) === agent && agent.session.header.origin !== "subagent";
  }

  private knownKind(action: string): ActionCardKind | undefined {
    return this.kinds.get(action) ?? this.retired.get(action);
  }

  private withReport(step: PreStep, decision: PreStepDecision): PreStepDecision {
    if (decision.kind === "reject" || !leadsToRequest(step, decision.messages)) return decision;
    const report = reportOf(this.cards.stateOf(step.agent.session), (action) => this.knownKind(action));
    return report ? { ...decision, messages: [...decision.messages, report] } : decision;
  }
}

function withoutPrototype<Value>(record: Readonly<Record<string, Value>>): Record<string, Value> {
  return Object.assign(Object.create(null) as Record<string, Value>, record);
}
