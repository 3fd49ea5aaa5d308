import type { RateCard } from "../../models/prices/rate-card.ts";

interface Usage {
  input_tokens: number;
  output_tokens: number;
  cached_tokens?: number;
}

/** What a reply costs on the Plenvaro cloud. Nothing when the card has no rate for chat. */
export function chatCredits(card: RateCard, model: string, usage: Usage): number | undefined {
  const entry = card.entries.find(({ capability }) => capability === "ai.chat");
  if (!entry) return undefined;
  const { input_tokens: input, output_tokens: output, cached_tokens = 0 } = usage;
  const cached = Math.min(Math.max(cached_tokens, 0), input);
  const price = entry.models?.find((rate) => rate.model === model);
  const perThousand = price
    ? (input - cached) * price.in + cached * (price.cached ?? price.in) + output * price.out
    : entry.credits_per_unit * (input + output);
  return Math.round(perThousand * 10) / 10_000;
}
