import { type Agent, createNotice, leadsToRequest, type PreStep, type PreStepDecision } from "@quorvane-ai/kiv-agent";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type { Session } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import type {} from "@quorvane-ai/kiv-system-prompt";
import { type Context, Service } from "@quorvane-ai/trellon";
import { type PlanModeConfig, resolveConfig } from "./config.ts";
import { planCommand } from "./plan-command.ts";
import { planProjection, type PlanState } from "./plan-projection.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    planMode: PlanModeController;
  }
}

/** A switch that has not reached the log yet. */
interface Intent {
  readonly active: boolean;
  readonly narrate: boolean;
}

/** In plan mode the model is asked to plan before it changes anything. That is guidance: no tool is restricted. */
export class PlanModeController extends Service {
  static readonly inject = ["sessionProjections", "systemPrompt"];

  private readonly config: PlanModeConfig;
  private readonly intents = new WeakMap<Session, Intent>();
  /** There from the activation on. */
  declare private plans: ProjectionHandle<PlanState>;

  constructor(ctx: Context, config: PlanModeConfig) {
    super(ctx, "planMode");
    this.config = resolveConfig(config);
  }

  override async [Service.init](): Promise<void> {
    const { ctx } = this;
    this.plans = await ctx.sessionProjections.register(planProjection);
    ctx.systemPrompt.section({
      name: "plan:mode",
      order: ctx.systemPrompt.getSectionOrder("PLAN_MODE"),
      text: ({ scope }) => {
        const session = (scope as Partial<Agent> | undefined)?.session;
        return session && this.plans.stateOf(session).logged ? this.config.section : "";
      },
      interpolate: false,
    });
    ctx.on("agent/pre-step", async (step, next) => this.beforeStep(step, await next()));
    ctx.inject(["commands"], (inner) => void inner.commands.register(planCommand(this)));
  }

  /** Whether the session's next step is in plan mode. */
  isActive(session: Session): boolean {
    return this.intents.get(session)?.active ?? this.plans.stateOf(session).logged;
  }

  /** Switches the mode from the next step on, never in the middle of a request. Without `narrate` there is no notice. */
  set(session: Session, active: boolean, { narrate = true }: { readonly narrate?: boolean } = {}): void {
    this.intents.set(session, { active, narrate });
  }

  /** Writes a pending switch to the log. If that fails, it stays pending. */
  onBoundary(session: Session): void {
    const intent = this.intents.get(session);
    if (!intent) return;
    if (intent.active !== this.plans.stateOf(session).logged) session.append("plan/mode", { active: intent.active });
    this.intents.delete(session);
  }

  /** The notice of a switch, for a model that last worked in the other mode. */
  narration(session: Session, target: boolean): UserMessage | undefined {
    if (this.plans.stateOf(session).told !== !target) return undefined;
    const text = target
      ? "The user switched this session to plan mode."
      : "The user switched this session back to the default mode.";
    return createNotice("plan-mode", text);
  }

  private beforeStep(step: PreStep, decision: PreStepDecision): PreStepDecision {
    const { session } = step.agent;
    const intent = this.intents.get(session);
    if (decision.kind === "reject" || step.signal.aborted || !intent) return decision;
    const narration = this.narration(session, intent.active);
    try {
      this.onBoundary(session);
    } catch (error) {
      this.ctx.logger.warn("kiv-plan-mode: failed to append selected plan mode at step start: %o", error);
      return decision;
    }
    if (!intent.narrate || !narration || !leadsToRequest(step, decision.messages)) return decision;
    return { ...decision, messages: [...decision.messages, narration] };
  }
}
