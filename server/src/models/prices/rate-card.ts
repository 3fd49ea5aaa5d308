import { readFileSync } from "node:fs";
import type { CreditRate } from "@plenvaro/api";
import { isPricingCatalog, type PricingCatalog } from "@plenvaro/contracts/cloud";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { z } from "zod";

const CHAT_CAPABILITY = "ai.chat";
/** A usual reply reads so many tokens for each one that it writes. */
const INPUT_PER_OUTPUT = 3;

const Credits = z.number().nonnegative();
const ModelRate = z.object({ model: z.string(), in: Credits, out: Credits, cached: Credits.optional() });
const Entry = z.object({ capability: z.string(), credits_per_unit: Credits, models: z.array(ModelRate).optional() });
type ModelRate = z.infer<typeof ModelRate>;

/** The cloud's prices in credits. Those of chat are each for a thousand tokens. */
export interface RateCard {
  entries: z.infer<typeof Entry>[];
}

/** The cloud model that counts as 1x. */
export type RateBase = { model: string };

export interface ChatTokens {
  input_tokens: number;
  output_tokens: number;
}

export interface CachedCatalog {
  version: 1;
  fetched_at: string;
  catalog: PricingCatalog;
}

export function readCache(file: string | undefined): CachedCatalog | undefined {
  if (file === undefined) return undefined;
  try {
    const cached: unknown = JSON.parse(readFileSync(file, "utf8"));
    const { fetched_at, catalog } = isRecord(cached) ? cached : {};
    const isWhole = typeof fetched_at === "string" && isPricingCatalog(catalog);
    return isWhole ? { version: 1, fetched_at, catalog } : undefined;
  } catch {
    // It is only a copy: without it no rates are shown, and the next fetch replaces it.
    return undefined;
  }
}

/** An entry of a form that this version doesn't know is left out. */
export function rateCardIn(file: string): RateCard | undefined {
  const entries = readCache(file)?.catalog.pricing.entries;
  return entries && { entries: entries.flatMap((entry) => Entry.safeParse(entry).data ?? []) };
}

/** The chat models that the price list names. */
export function cloudModelsIn(file: string): string[] {
  const card = rateCardIn(file);
  return card ? chatRates(card).map(({ model }) => model) : [];
}

/** Nothing while the list doesn't price that model. */
export function creditsOfChat(card: RateCard, model: string, tokens: ChatTokens): number | undefined {
  const rate = chatRates(card).find((listed) => listed.model === model);
  return rate && (tokens.input_tokens * rate.in + tokens.output_tokens * rate.out) / 1000;
}

/** The cloud source's main model, or else the cheapest. One that is free can't be the measure of others. */
export function rateBaseOf(card: RateCard, mainModel: string): ModelRate | undefined {
  const paid = chatRates(card).filter((rate) => usualCredits(rate) > 0);
  return paid.find(({ model }) => model === mainModel) ?? paid.toSorted((a, b) => usualCredits(a) - usualCredits(b))[0];
}

/** Nothing for a model that the card doesn't list. */
export function creditRateOf(card: RateCard, model: string, mainModel: string): CreditRate | undefined {
  const rate = chatRates(card).find((listed) => listed.model === model);
  if (!rate) return undefined;
  const base = rateBaseOf(card, mainModel);
  const multiplier = base ? Number((usualCredits(rate) / usualCredits(base)).toPrecision(2)) : 0;
  return { kind: "credits", in: rate.in, out: rate.out, cached: rate.cached ?? rate.in, multiplier };
}

function chatRates({ entries }: RateCard): ModelRate[] {
  return entries.find(({ capability }) => capability === CHAT_CAPABILITY)?.models ?? [];
}

function usualCredits(rate: ModelRate): number {
  return INPUT_PER_OUTPUT * rate.in + rate.out;
}
