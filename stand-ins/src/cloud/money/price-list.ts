/*
 * Turns a flat table of credits per unit into the catalogue entries that the cloud answers with,
 * putting chat first because its entry also carries rates by model.
 */
import type { PricingCatalog } from "@plenvaro/contracts/cloud";

/** Credits for one unit, by capability. What isn't here is not for sale. */
const PRICES: Readonly<Record<string, number>> = {
  "leads.companies": 0.5,
  "social.instagram.profiles": 0.2,
  "data.youtube.channel_email": 1,
  "social.reddit.search": 0.05,
  "web.company_profile": 2,
  "data.kol.lookup": 0.5,
  "data.kol.audit": 2,
  "data.kol.reveal": 3,
  "search.serp": 0.3,
  "search.ai_answer": 0.8,
};

const CHAT_MODELS = [
  { model: "plenvaro-default", in: 0.02, out: 0.1, cached: 0.005 },
  { model: "plenvaro-large", in: 0.08, out: 0.4, cached: 0.02 },
];

/**
 * `satisfies` checks the shape against `PricingCatalog` but keeps the narrower inferred type, so
 * the usage sample can read `entries` directly.
 */
export const SAMPLE_PRICING_CATALOG = {
  pricing: {
    as_of: "2026-01-01",
    entries: [
      { capability: "ai.chat", credits_per_unit: 0.1, models: CHAT_MODELS },
      ...Object.entries(PRICES).map(([capability, credits_per_unit]) => ({ capability, credits_per_unit })),
    ],
  },
  topup_tiers: { tiers: [{ credits: 100, price: 10, currency: "USD" }] },
} satisfies PricingCatalog;
