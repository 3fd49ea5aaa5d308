import { type Agent, leadsToRequest, type PreStep, type RequestError } from "@quorvane-ai/kiv-agent";
import { errorChain, isContextWindowExceededError, type UserMessage } from "@quorvane-ai/kiv-llm";
import type {} from "@quorvane-ai/kiv-token-meter";
import type { Context } from "@quorvane-ai/trellon";
import type { RegionDependencies } from "./compact-span.ts";
import { type BasicCompactionConfig, isSameTarget, resolveTargetPolicy } from "./config.ts";
import { conversationTarget, dueTokens, TargetPressureConfigError } from "./pressure.ts";

/** Compacts before a step whose request would come near the window, and after a request that was refused as too long. */
export function installTriggers(
  ctx: Context,
  config: BasicCompactionConfig,
  dependencies: () => RegionDependencies,
): void {
  const overflowsOfStep = new WeakMap<Agent, number>();
  const warnedTargets = new Set<string>();

  ctx.on(
    "agent/pre-step",
    async (step, next) => {
      overflowsOfStep.delete(step.agent);
      const decision = await next();
      if (decision.kind === "reject" || !leadsToRequest(step, decision.messages)) return decision;
      const restored = await beforeStep(step, decision.messages).catch((error: unknown) => warn(error, step.signal));
      return restored?.length ? { ...decision, messages: [...restored, ...decision.messages] } : decision;
    },
    // The first listener sees what all others have decided to enter.
    { prepend: true },
  );

  ctx.on("agent/request-error", async (error, next) => {
    if (!isContextWindowExceededError(error.failure.message)) return next();
    const hasShrunk = await afterOverflow(error).catch((failure: unknown) => warn(failure, error.signal));
    return hasShrunk ? ({ kind: "retry" } as const) : next();
  });

  /** Answers what the step must enter beside its own messages. */
  async function beforeStep(step: PreStep, entering: readonly UserMessage[]): Promise<readonly UserMessage[]> {
    const { agent, signal, modelSelection } = step;
    const { session } = agent;
    const previous = session.requestHeader()?.config;
    // The request has to fit the model that it goes to, which after a switch isn't the one that answered so far.
    const target = modelSelection ?? conversationTarget(agent);
    if (target === undefined || session.surface.nodes.length === 0) return [];
    const contextWindow =
      previous !== undefined && isSameTarget(previous, target)
        ? session.requestContext()?.contextWindow
        : (await ctx.llm.resolveModelInfo(target.provider, target.model, signal)).context?.contextWindow;
    if (contextWindow === undefined) {
      throw new TargetPressureConfigError(target, "its context window is unknown; set the model's contextWindow");
    }

    const policy = resolveTargetPolicy(config, target);
    const meter = ctx.tokenMeter;
    const enteringTokens = entering.reduce((sum, message) => sum + meter.estimateMessage(message), 0);
    const room = dueTokens(policy, contextWindow) - enteringTokens;
    const isDue = (): boolean => meter.totalTokens(session) >= room;
    if (!isDue()) return [];
    const { relievePressure } = await import("./automatic.ts");
    return relievePressure(
      { ctx, dependencies: dependencies(), agent, policy, signal },
      contextWindow,
      isDue,
      entering,
    );
  }

  /** Answers whether the request has become shorter. */
  async function afterOverflow({ agent, signal }: RequestError): Promise<boolean> {
    const target = conversationTarget(agent);
    if (target === undefined) return false;
    const policy = resolveTargetPolicy(config, target);
    const overflows = (overflowsOfStep.get(agent) ?? 0) + 1;
    overflowsOfStep.set(agent, overflows);
    if (overflows > policy.maxOverflowRetries) return false;
    const { relieveOverflow } = await import("./automatic.ts");
    return relieveOverflow({ ctx, dependencies: dependencies(), agent, policy, signal });
  }

  /** The step goes on whatever happened here: its request may well fit. */
  function warn(error: unknown, signal: AbortSignal): undefined {
    if (signal.aborted) return;
    if (!(error instanceof TargetPressureConfigError)) {
      ctx.logger.warn("%s", `compaction failed: ${errorChain(error)}`);
    } else if (!warnedTargets.has(error.targetKey)) {
      warnedTargets.add(error.targetKey);
      ctx.logger.warn("%s", error.message);
    }
  }
}
