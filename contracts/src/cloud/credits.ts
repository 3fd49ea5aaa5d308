import { numberOf, recordOf, recordsOf, textOf } from "../text/lenient.ts";

/** A price list may also name blocks of its own. */
export type PricingBlock = "ai" | "data" | "service" | "plenvaro_service" | (string & {});

export type AllocationBucket = "ai" | "task" | "data" | "other";

const SERVICE_FAMILIES = ["kol.service.", "support.service.", "theme.premium.", "content.official."];
const OTHER_FAMILIES = ["standby.", "plenvaro.service.", "content.official.", "team.channel."];

export interface PricingCatalog {
  pricing: { entries: unknown[]; as_of: string };
  topup_tiers: { tiers: unknown[] };
}

/** Credits are counted to four decimals: one call of a data service can cost a small fraction of one. */
export function roundCredits(credits: number): number {
  return Math.round(credits * 10_000) / 10_000;
}

/** An amount for people: at most two decimals, and more only where it would otherwise read as nothing. */
export function formatCredits(credits: number): string {
  const amount = numberOf(credits) ?? 0;
  return String(Math.round(amount * 100) / 100 || roundCredits(amount));
}

/** The block of the price list under which an entry is shown. */
export function pricingBlockOf(entry: { capability: string; block?: string }): PricingBlock {
  const block = textOf(recordOf(entry).block);
  const capability = textOf(recordOf(entry).capability);
  if (block) return block === "kol_service" ? "service" : block;
  if (capability.startsWith("ai.")) return "ai";
  if (capability.startsWith("plenvaro.service.")) return "plenvaro_service";
  return SERVICE_FAMILIES.some((family) => capability.startsWith(family)) ? "service" : "data";
}

/** The bucket in which the credits spent on a capability are counted. */
export function allocationBucketOf(capability: string): AllocationBucket {
  const name = textOf(capability);
  if (name.startsWith("ai.")) return "ai";
  if (name.startsWith("task.")) return "task";
  return name.endsWith(".service.monthly") || OTHER_FAMILIES.some((family) => name.startsWith(family))
    ? "other"
    : "data";
}

export function isPricingCatalog(value: unknown): value is PricingCatalog {
  const { pricing, topup_tiers } = recordOf(value);
  const { entries, as_of } = recordOf(pricing);
  return Array.isArray(entries) && typeof as_of === "string" && Array.isArray(recordOf(topup_tiers).tiers);
}

/** Nothing for a capability that the price list doesn't have. */
export function catalogCreditsFor(
  pricing: Pick<PricingCatalog["pricing"], "entries">,
  capability: string,
  quantity: number,
): number | undefined {
  const entry = recordsOf(recordOf(pricing).entries).find((listed) => listed.capability === capability);
  const price = numberOf(entry?.credits_per_unit);
  return price === undefined ? undefined : roundCredits(price * (numberOf(quantity) ?? 1));
}
