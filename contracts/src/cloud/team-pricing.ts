/*
 * Prices a team by its size and checks a price list before it is used. The two exported functions
 * don't call each other: the check reports the first problem as a Chinese message, while the
 * pricing tolerates gaps by counting missing numbers as 0 and sorting the tiers itself.
 */
import { listOf, numberOf, recordOf, recordsOf } from "../text/lenient.ts";
import { roundCredits } from "./credits.ts";

const MOST_TIERS = 12;
const MOST_MEMBERS = 10_000;
const MOST_TIER_CREDITS = 100_000;
const MOST_EXTRA_CREDITS = 10_000;

export interface TeamPricing {
  tiers: readonly { members: number; credits: number }[];
  /** Credits for each member above the top tier. */
  extra_per_member: number;
}

export interface TeamTier {
  members: number;
  credits: number;
  extra_members: number;
}

/** The smallest tier that holds the team; above the top tier, that one and the price of the further members. */
export function teamTierOf(pricing: TeamPricing, members: number): TeamTier {
  const given = recordOf(pricing);
  // Part members are dropped and the least size is 1, so 2.9 counts as 2 and 0 as 1.
  const size = Math.max(1, Math.floor(numberOf(members) ?? 1));
  const tiers = recordsOf(given.tiers)
    .map((tier) => ({ members: numberOf(tier.members) ?? 0, credits: numberOf(tier.credits) ?? 0 }))
    .toSorted((a, b) => a.members - b.members);
  // The first hit is the smallest fitting tier only because the tiers were sorted by members
  // above.
  const fitting = tiers.find((tier) => tier.members >= size);
  if (fitting) return { ...fitting, extra_members: 0 };
  const top = tiers.at(-1) ?? { members: 1, credits: 0 };
  const extra_members = size - top.members;
  // With a top tier of 10 members for 90 credits and 8 per further member, a team of 12 has 2
  // extra and pays 90 + 16 = 106.
  const credits = roundCredits(top.credits + extra_members * (numberOf(given.extra_per_member) ?? 0));
  return { members: top.members, credits, extra_members };
}

export function teamPricingProblem(pricing: unknown): string | undefined {
  const given = recordOf(pricing);
  const tiers = listOf(given.tiers).map(recordOf);
  if (tiers.length === 0) return "至少要有一档";
  if (tiers.length > MOST_TIERS) return `最多 ${MOST_TIERS} 档`;
  let previous = 0;
  for (const { members, credits } of tiers) {
    if (!isWithin(members, 1, MOST_MEMBERS) || !Number.isInteger(members)) return "每档人数要是 1 以上的整数";
    // Needs the number check above it. Equal sizes fail too; credits may stay level or fall
    // between tiers.
    if (members <= previous) return "档位人数要从小到大、不重复";
    if (!isWithin(credits, 0, MOST_TIER_CREDITS)) return "每档积分要是 0 以上的数";
    previous = members;
  }
  return isWithin(given.extra_per_member, 0, MOST_EXTRA_CREDITS) ? undefined : "超出部分每人加价要是 0 以上的数";
}

/**
 * Both ends count as within. NaN fails the comparisons, and numbers given as text fail the type
 * test.
 */
function isWithin(value: unknown, least: number, most: number): value is number {
  return typeof value === "number" && value >= least && value <= most;
}
