/*
 * Joins the automatic triggers and the two manual entry points to the same set of dependencies, so
 * that both are handed one overridable method for the summary. The constructor checks and keeps
 * the config, and a policy is worked out from it anew at each use, by the model that the agent's
 * conversation is held with at that time. The dependencies too are built for each call and hold no
 * state of their own.
 */
import { type Agent, agentCarrier } from "@quorvane-ai/kiv-agent";
import { CompactionEngine, type CompactionResult, type ManualCompactionOptions } from "@quorvane-ai/kiv-compaction";
import { LlmError } from "@quorvane-ai/kiv-llm";
import type { SessionSeq } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import type { RegionDependencies } from "./compact-span.ts";
import { type BasicCompactionConfig, resolveTargetPolicy, type TargetPolicy, validateConfig } from "./config.ts";
import { conversationTarget } from "./pressure.ts";
import type { SummarizationInput } from "./span.ts";
import { installTriggers } from "./triggers.ts";

/**
 * Compacts with one summary call, under a policy for each model. Most sessions never fill their window, so all but the
 * test before each step loads on first use.
 */
export class BasicCompactionEngine extends CompactionEngine {
  static readonly inject = ["llm", "sessions", "tokenMeter"];

  private readonly settings: BasicCompactionConfig;

  constructor(ctx: Context, config: BasicCompactionConfig = {}) {
    super(ctx);
    validateConfig(config);
    this.settings = config;
    // Comes after the check, so a config that it refuses leaves no listener behind. The
    // dependencies go in as a function, and are built only when a trigger has to compact.
    installTriggers(ctx, config, () => this.regionDependencies());
  }

  async compact(agent: Agent, options: ManualCompactionOptions = {}): Promise<CompactionResult | undefined> {
    const { compactOlderPart } = await import("./manual.ts");
    return compactOlderPart(this.regionDependencies(), agent, this.policyOf(agent), options);
  }

  async compactRegion(
    agent: Agent,
    start: SessionSeq,
    end: SessionSeq,
    options: ManualCompactionOptions = {},
  ): Promise<CompactionResult> {
    const { compactRegion } = await import("./manual.ts");
    return compactRegion(this.regionDependencies(), agent, start, end, options);
  }

  /** Writes the summary of a span. A subclass may do that in its own way. */
  protected async summarize(input: SummarizationInput, owner: Agent, signal: AbortSignal): Promise<string> {
    const policy = this.policyOf(owner);
    // `compact` goes ahead without a policy and then retains only the newest end of the
    // conversation, so the lack of a model shows up here. An override that needs no model never
    // meets this error.
    if (policy === undefined) {
      throw new LlmError(`compaction: agent "${owner.id}" has no model that could write the summary`, "NO_MODEL");
    }
    const { requestSummary } = await import("./summary-call.ts");
    return requestSummary(this.ctx.llm, policy, input, owner.session, signal);
  }

  private policyOf(agent: Agent): TargetPolicy | undefined {
    const target = conversationTarget(agent);
    return target && resolveTargetPolicy(this.settings, target);
  }

  private regionDependencies(): RegionDependencies {
    const { ctx } = this;
    return {
      meter: ctx.tokenMeter,
      flush: (session) => ctx.sessions.flush(session),
      summarize: (input, owner, signal) => this.summarize(input, owner, signal),
      // When no listener takes the error over, the last function answers false: nothing was
      // recovered.
      recover: (error, agent, sourceEventSeqs, signal) => {
        const event = { session: agent.session, sourceEventSeqs, error, signal };
        return ctx.waterfall(agentCarrier(agent), "compaction/summary-error", event, async () => false);
      },
    };
  }
}
