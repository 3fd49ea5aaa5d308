/*
 * Runs one chat completion over a chain of model sources, with retries inside each source, and
 * books its cost on one tab. `complete` opens the tab with an estimate, `walkChain` goes through
 * the hops in order, and `completeWithRetries` repeats attempts on a hop, which `completeOn`
 * carries out. They share one `Call`, whose relay, tab and attempts outlive a hop. A retryable
 * error is repeated, one with a switch reason then moves on to the next hop, and others go to the
 * caller. An abort by the caller's signal during the walk becomes a result marked `stopped`.
 */
import { messageOf } from "@quorvane-ai/kiv-error";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type {
  CallUsage,
  Completion,
  CompletionRequest,
  ModelRef,
  ProviderCompletion,
  ProviderRequest,
} from "../call.ts";
import { GatewayError, ProviderError } from "../errors.ts";
import { limitRequestImages } from "../images/request-limit.ts";
import type { GatewayPolicy } from "../policy.ts";
import { staticPrefixHash } from "../prompt/static-prefix.ts";
import { requestFacts, toolsetOf } from "../prompt/step-facts.ts";
import type { ModelProvider } from "../provider.ts";
import type { GatewayRuntime } from "../runtime.ts";
import { isRetryable, retryDelayMs, retryRecord } from "../sources/retry.ts";
import { sourceLabelOf, type Sources } from "../sources/sources.ts";
import { sourceSwitchReasonOf } from "../sources/switch-reason.ts";
import {
  type FailedSource,
  sourceChainMessage,
  sourceFallbackOffError,
  whatHappenedAll,
} from "../sources/switch-texts.ts";
import {
  costOf,
  DEFAULT_EXPECTED_OUTPUT_TOKENS,
  estimateCost,
  estimatedUsage,
  estimateInputTokens,
  priceFor,
  usageToBook,
} from "../spending/cost.ts";
import type { Tab } from "../spending/meter.ts";
import { DeltaRelay } from "./delta-relay.ts";
import { attemptsOf, type FailedAttempt, type ProviderDown } from "./provider-down.ts";

/** A call keeps the policy and the sources that it started with: an old key's failure must not count against a new one. */
interface Call {
  runtime: GatewayRuntime;
  policy: GatewayPolicy;
  sources: Sources;
  request: CompletionRequest;
  /**
   * The resolved ref that the chain starts from. It stays the same when another source takes over.
   */
  ref: ModelRef;
  tab: Tab;
  relay: DeltaRelay;
  /**
   * Failed attempts across all hops, in order. A non-empty list also makes the next attempt renew
   * the tab.
   */
  attempts: FailedAttempt[];
  /** What the attempt that a stop cut short had used by then. */
  cutShort?: Pick<Completion, "model" | "usage">;
}

export async function complete(runtime: GatewayRuntime, request: CompletionRequest): Promise<Completion> {
  runtime.assertNotHalted();
  const { policy, sources } = runtime;
  const { meta, messages, tools, signal } = request;
  const ref = runtime.resolveRef(meta, request.model);
  const toolset = toolsetOf(tools);
  const static_prefix_hash = staticPrefixHash(messages, request.cache_breakpoints, toolset);
  runtime.emitToolsetOnce(meta, toolset);

  const model = sources.findProvider(ref).ref;
  const metered = { kind: "completion", meta, static_prefix_hash, step: requestFacts(messages, toolset) } as const;
  // Opened before anything is sent, so if this throws, no provider is called. `using` disposes of
  // the tab on a return and on a throw alike.
  using tab = runtime.meter.open(metered, estimateFor(policy, model, request), request.run_cap);
  const relay = new DeltaRelay(request.on_delta);
  const call: Call = { runtime, policy, sources, request, ref, tab, relay, attempts: [] };
  try {
    return { ...(await walkChain(call)), static_prefix_hash };
  } catch (error) {
    // The signal decides, not the kind of error: providers may fail in different ways once they
    // are aborted.
    if (!signal?.aborted) throw error;
    const usage = { input_tokens: 0, output_tokens: 0, cached_tokens: 0, cost_base: 0 };
    // `cutShort` comes after the defaults and replaces the zero usage and the first model. After
    // an abort during a retry's wait it is unset and the relay is already empty, so the result has
    // no text and no usage.
    return { text: relay.text, usage, model, ...call.cutShort, static_prefix_hash, stopped: true };
  }
}

/**
 * The output counts as the smaller of the policy's expectation and the request's limit: with 1000
 * expected and a limit of 200, 200 is priced. Without a limit, `Infinity` leaves the expectation.
 */
function estimateFor(policy: GatewayPolicy, model: ModelRef, request: CompletionRequest): number {
  const { chars_per_token, expected_output_tokens = DEFAULT_EXPECTED_OUTPUT_TOKENS } = policy.estimate ?? {};
  const input = estimateInputTokens(request.messages, request.tools, chars_per_token);
  return estimateCost(
    priceFor(policy, model),
    input,
    Math.min(expected_output_tokens, request.max_output_tokens ?? Infinity),
  );
}

async function walkChain(call: Call): Promise<Omit<Completion, "static_prefix_hash">> {
  const { runtime, policy, sources, request } = call;
  const fallback = policy.source_fallback;
  const { hops: chain, cloudOff } = sources.sourceChain(fallback, call.ref);
  const serves = (ref: ModelRef): boolean => sources.findProvider(ref).serves?.(request.meta) ?? true;
  // The first hop stays even if its provider says that it doesn't serve this call. A provider
  // without `serves` counts as serving.
  const hops = chain.filter((hop) => hop === chain[0] || serves(hop.ref));
  const coolingReason = (ref: ModelRef) => sources.coolingReason(ref.provider, runtime.nowMs());
  // When every hop is cooling, the first is called all the same, so the call doesn't fail without
  // having tried. The others are still skipped.
  const allCooling = hops.every(({ ref }) => coolingReason(ref));
  const failed: FailedSource[] = [];
  let lastError: unknown;

  for (const hop of hops) {
    const label = sourceLabelOf(fallback, hop.ref.provider);
    // Read again at each hop's turn, since the retries on earlier hops take time.
    const cooling = allCooling && hop === hops[0] ? undefined : coolingReason(hop.ref);
    if (cooling) {
      // A skipped hop appears in the messages to the person, but adds nothing to `attempts`, as no
      // request was made.
      failed.push({ reason: cooling, label });
      continue;
    }
    const provider = sources.findProvider(hop.ref);
    try {
      const answer = await completeWithRetries(call, provider);
      sources.noteSourceSuccess(hop.ref.provider);
      const used = usageToBook(request, answer);
      const usage = call.tab.settle(provider.ref, used, costOf(priceFor(policy, provider.ref), used));
      const switched = failed.length > 0 && {
        switch_message: sourceChainMessage(failed, hop.cloud ? undefined : label),
      };
      // `usage` and `model` must follow `answer`, so that the settled cost replaces the provider's
      // own usage.
      return { ...answer, usage, model: provider.ref, ...switched };
    } catch (error) {
      const reason = sourceSwitchReasonOf(error);
      // Without a switch reason another source isn't tried, and after an abort nobody waits for
      // one.
      if (!reason || request.signal?.aborted) throw error;
      // A first hop that was kept although it doesn't serve this call gets no failure noted
      // against its source.
      if (serves(hop.ref)) noteFailure(call, hop.ref.provider, { reason, label });
      failed.push({ reason, label });
      lastError = error;
    }
  }
  throw chainFailure(call, failed, lastError, cloudOff);
}

async function completeWithRetries(call: Call, provider: ModelProvider): Promise<ProviderCompletion> {
  const { runtime, policy, request, relay } = call;
  const { retry } = runtime;
  // Clears what the previous hop streamed. On the first hop nothing is written yet, so the
  // listener gets no reset.
  relay.takeBack();
  // Counts from 1 anew on each hop. With `max_retries` of 2, attempts 1 and 2 may be repeated and
  // the third throws.
  for (let attempt = 1; ; attempt += 1) {
    runtime.assertNotHalted();
    // A stand-in may cost more than the model that was reserved for, and failed attempts may have used up the cap.
    if (call.attempts.length > 0 || provider.ref.provider !== call.ref.provider) {
      call.tab.renew(estimateFor(policy, provider.ref, request));
    }
    const started = runtime.nowMs();
    try {
      return await completeOn(provider, request, relay);
    } catch (error) {
      // Must come before `takeBack`, which empties the `written` text that the estimate rests on,
      // and before the abort check, so that a stopped attempt is charged too.
      const usage = chargeUnfinished(call, provider.ref, error);
      if (request.signal?.aborted) {
        call.cutShort = usage && { model: provider.ref, usage };
        throw error;
      }
      const duration_ms = Math.max(0, runtime.nowMs() - started);
      // Reached only without an abort, so a caller's stop isn't listed as a failure of the model.
      call.attempts.push(...attemptsOf(provider.ref, error, duration_ms));
      if (!isRetryable(error) || attempt > retry.max_retries) throw error;

      const delay_ms = retryDelayMs(retry, attempt, error.retry_after_ms);
      // The reset goes out before the wait, so the listener doesn't keep a broken answer through
      // the delay.
      relay.takeBack();
      request.on_retry?.(retryRecord({ error, attempt, policy: retry, delay_ms, duration_ms }));
      await waitFor(runtime.sleep(delay_ms, request.signal), request.signal);
    }
  }
}

/** A provider bills an answer that was stopped or broke off, but tells the count only at its end. */
function chargeUnfinished(
  { policy, request, relay, tab }: Call,
  model: ModelRef,
  error: unknown,
): CallUsage | undefined {
  const reported = error instanceof ProviderError ? error.usage : undefined;
  // The provider's own count goes first. Failing that, streamed text or reasoning is estimated,
  // and an attempt that streamed nothing is not charged.
  const used = reported ?? (relay.written ? estimatedUsage(request, relay.written) : undefined);
  return used && tab.charge(model, used, costOf(priceFor(policy, model), used));
}

/** Ends with the caller's signal, also when the provider takes no notice of it. */
async function completeOn(
  provider: ModelProvider,
  request: CompletionRequest,
  relay: DeltaRelay,
): Promise<ProviderCompletion> {
  const { messages, meta, tools, seed, signal, max_output_tokens, thinking, temperature, reasoning_effort } = request;
  // An abort that came earlier, such as between two hops, ends here before a request is sent.
  signal?.throwIfAborted();
  const optional: Partial<ProviderRequest> = {
    tools,
    seed,
    signal,
    max_output_tokens,
    thinking,
    temperature,
    reasoning_effort,
    tool_choice: provider.supports_tool_choice === true ? request.tool_choice : undefined,
    bad_arguments_key: request.bad_arguments_key,
    on_delta: relay.open(),
  };
  // Drops only `undefined`, so a `temperature` or `seed` of 0 still reaches the provider.
  const given = Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== undefined));
  try {
    return await waitFor(provider.complete({ ...given, messages: limitRequestImages(messages), meta }), signal);
  } finally {
    // Runs on failure and abort too: a provider that streams on can no longer write into the next
    // attempt's text.
    relay.close();
  }
}

function noteFailure(
  { runtime, policy, sources, request }: Call,
  source: string,
  { reason, label }: FailedSource,
): void {
  sources.noteSourceFailure(policy.source_fallback, source, reason, runtime.nowMs());
  // A notice is asked for only after an "auth" failure; other reasons stop at the first operand.
  const notice = reason === "auth" && sources.takeReloginNotice(policy.source_fallback, source);
  if (notice) runtime.emit(notice, request.meta, { provider: source, label });
}

function chainFailure(call: Call, failed: FailedSource[], lastError: unknown, cloudOff: boolean): GatewayError {
  // Names the model first asked for. Each attempt carries the model that it ran on.
  const down: ProviderDown = { model: call.ref, attempts: call.attempts };
  call.runtime.emit("model.provider_down", call.request.meta, down);
  // A settled refusal keeps its code and details: from them a caller offers the sign-in or the top-up.
  const error =
    lastError instanceof GatewayError
      ? lastError
      : new GatewayError("provider_unavailable", `${whatHappenedAll(failed)}（${messageOf(lastError)}）`, down);
  const [own, ...more] = failed;
  // `own` is the first hop that failed or was skipped, and `more` holds those after it in chain
  // order.
  return cloudOff && own ? sourceFallbackOffError(error, own.reason, call.ref, own.label, more) : error;
}
