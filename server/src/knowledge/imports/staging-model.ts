/*
 * Chooses the cheapest priced chat model that a brand's gateway offers and wraps it as a plain
 * text client for extraction. `stagingModelOf` reads the brand's settings, lets `cheapestRef`
 * pick, and closes over the ref and its price, which are looked up once per call. With no
 * configured models, or nothing left but the stub, there is no staging model at all.
 */
import type { ModelPrice, ModelRef } from "@plenvaro/model-gateway";
import type { Brand } from "../../assembly/brand.ts";
import { models } from "../../models/feature.ts";

/** The cheap model that reads documents and sheets. */
export interface StagingModel {
  complete(
    prompt: string,
    options: { run_id: string; max_output_tokens: number; signal?: AbortSignal },
  ): Promise<string>;
  /** Nothing for a model without a price. */
  estimate(calls: number, inputChars: number, outputTokens: number): number | undefined;
  /** Nothing without a cap. */
  budget(): { used: number; cap: number; frozen: boolean } | undefined;
}

const STUB = "stub";
const NO_CHAT_MODEL = /embed|whisper|tts|transcri|image|vision-only/i;
const CHARS_PER_TOKEN = 4;
/**
 * Prices count per this many tokens, so an estimate is divided by it.
 */
const PRICED_TOKENS = 1_000_000;

export function cheapestRef(
  candidates: readonly ModelRef[],
  priceOf: (ref: ModelRef) => ModelPrice | undefined,
  fallback: ModelRef | undefined,
): ModelRef | undefined {
  // A model without a price costs 0 and is dropped here, or it would win as free. Of costs 0, 3
  // and 1.5 the model at 1.5 is taken; the fallback serves only when no priced candidate remains.
  const [cheapest] = candidates
    .filter(({ provider, model }) => provider !== STUB && !NO_CHAT_MODEL.test(model))
    .map((ref) => ({ ref, cost: costOf(priceOf(ref)) }))
    .filter(({ cost }) => cost > 0)
    .sort((a, b) => a.cost - b.cost);
  return cheapest?.ref ?? (fallback?.provider === STUB ? undefined : fallback);
}

export async function stagingModelOf(brand: Brand): Promise<StagingModel | undefined> {
  const settings = await brand.use(models);
  if (!settings.configured()) return undefined;
  const gateway = settings.gateway();
  // A purpose without a model of its own is served by the default.
  const fallback = settings.purposeRef("extraction") ?? settings.defaultRef();
  const model = cheapestRef(gateway.providers(), (ref) => settings.priceOf(ref), fallback);
  if (!model) return undefined;
  const price = settings.priceOf(model);
  const meta = { workspace_id: brand.id, assignment_id: "system", role_id: "system", purpose: "extraction" };

  return {
    async complete(content, { run_id, ...options }) {
      const messages = [{ role: "user" as const, content }];
      const { text } = await gateway.complete({
        ...options,
        messages,
        model,
        thinking: "off",
        meta: { ...meta, run_id },
      });
      // An abort that arrives while the gateway is answering still rejects, so no caller goes on
      // with the text.
      options.signal?.throwIfAborted();
      return text;
    },
    // Characters and output tokens are per call. With prices 1 in and 2 out, 10 calls of 4,001
    // characters and 500 output tokens give 10 × (1,001 + 1,000) / 1,000,000 = 0.02001.
    estimate: (calls, inputChars, outputTokens) =>
      price && costOf(price) > 0
        ? (calls * (Math.ceil(inputChars / CHARS_PER_TOKEN) * price.in + outputTokens * price.out)) / PRICED_TOKENS
        : undefined,
    // A cap of zero or less counts as no cap, except while the budget is frozen: then the view is
    // returned so that the caller can see the freeze.
    budget() {
      const view = gateway.budget({ workspace_id: brand.id });
      if (!view || (view.cap_base <= 0 && !view.frozen)) return undefined;
      return { used: view.used_base, cap: view.cap_base, frozen: view.frozen };
    },
  };
}

function costOf(price: ModelPrice | undefined): number {
  return price ? price.in + price.out : 0;
}
