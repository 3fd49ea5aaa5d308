import type { CallMeta, Completion, CompletionRequest, ModelRef, TokenUsage } from "./call.ts";
import { complete } from "./calls/complete.ts";
import { meteredDecision } from "./calls/decide.ts";
import { embed, type Embeddings } from "./calls/embed.ts";
import { meteredImages } from "./calls/images.ts";
import { transcribe } from "./calls/transcribe.ts";
import type { DecisionProvider, DecisionRequest, DecisionResult } from "./decisions/decision.ts";
import { type ImageProvider, unavailableImageProvider } from "./images/image-provider.ts";
import type { GatewayChanges, GatewayOptions } from "./options.ts";
import { GatewayRuntime } from "./runtime.ts";
import { Sources } from "./sources/sources.ts";
import type { AudioInput, GatewayTranscription } from "./speech/transcription.ts";
import type { BudgetScope, BudgetView, Spent } from "./spending/budget-ledger.ts";
import { costOf, priceFor } from "./spending/cost.ts";
import { type UsageFilter, usageTotals, type UsageTotals } from "./spending/usage.ts";

/**
 * The one road of every model call:
 *
 * 1. It is refused under the halt. Else the policy names its model, and a provider is found for that (`sources/`).
 * 2. Its estimated cost is reserved against the caps of its run, the day and the month (`spending/`).
 * 3. The provider is asked (`calls/`). A completion is retried, and then goes on to the user's other sources. Each
 *    further attempt has to fit the caps anew.
 * 4. What it really cost is booked, as the model that answered, and told in a "model.usage" event.
 *
 * The gateway keeps no file. After a restart, the newest such event tells it what has been spent.
 */
export class Gateway {
  private readonly runtime: GatewayRuntime;
  private imageProvider: ImageProvider | undefined;
  private decisionProvider: DecisionProvider | undefined;

  constructor(options: GatewayOptions) {
    this.runtime = new GatewayRuntime(options);
  }

  get images(): ImageProvider {
    return meteredImages(this.runtime, this.imageProvider ?? this.runtime.options.images ?? unavailableImageProvider());
  }

  /** Tells which route decisions take. Its `decide` is the gateway's, so it is no way around the halt or the caps. */
  get decisions(): DecisionProvider | undefined {
    const provider = this.decisionProvider ?? this.runtime.options.decisions;
    return provider && { ...provider, decide: (request) => this.decide(request) };
  }

  /** A call whose signal fires doesn't fail: it resolves as `stopped`. */
  complete(request: CompletionRequest): Promise<Completion> {
    return complete(this.runtime, request);
  }

  embed(texts: string[], meta: CallMeta, model?: ModelRef): Promise<Embeddings> {
    return embed(this.runtime, texts, meta, model);
  }

  transcribe(audio: AudioInput, meta: CallMeta, model?: ModelRef): Promise<GatewayTranscription> {
    return transcribe(this.runtime, audio, meta, model);
  }

  decide(request: DecisionRequest): Promise<DecisionResult> {
    return meteredDecision(this.runtime, this.decisionProvider ?? this.runtime.options.decisions, request);
  }

  /** Books what a source used outside a gateway call, such as in its own web search. */
  recordExternal({ meta, model, usage }: { meta: CallMeta; model: ModelRef; usage: TokenUsage }): void {
    const { meter, policy, options } = this.runtime;
    const cost_base = costOf(priceFor(policy, model), usage);
    meter.book({ kind: "external", meta }, model, { ...usage, cost_base }, options.clock.now());
  }

  /** Of the recent calls of this process. Reports over longer spans read the "model.usage" events. */
  usage(filter: UsageFilter): UsageTotals {
    return usageTotals(this.runtime.meter.records, filter);
  }

  /** Nothing when the scope has no cap. */
  budget(scope: BudgetScope): BudgetView | undefined {
    return this.runtime.meter.ledger.view(scope, this.runtime.options.clock.now());
  }

  /** Today's and this month's cost, with or without caps, and across restarts. */
  spent(workspace_id: string): Spent {
    return this.runtime.meter.ledger.spent(workspace_id, this.runtime.options.clock.now());
  }

  providers(): ModelRef[] {
    return this.runtime.sources.providers.map(({ ref }) => ref);
  }

  reconfigure({ providers, policy, images, decisions }: GatewayChanges): void {
    if (providers) this.runtime.sources = new Sources(providers);
    if (images !== undefined) this.imageProvider = images ?? undefined;
    if (decisions !== undefined) this.decisionProvider = decisions ?? undefined;
    if (!policy) return;
    this.runtime.policy = policy;
    this.runtime.meter.ledger.setPolicy(policy.budget ?? {});
  }
}
