import { costOf, type TokenUsage } from "@plenvaro/model-gateway";
import type { BudgetKind } from "../replies/wrap-up.ts";
import type { Turn } from "./running-turn.ts";

/** A price at which a fresh token costs 1, and one from the cache a tenth of that. */
const TOKEN_WEIGHTS = { in: 1_000_000, out: 1_000_000, cached: 100_000 };

/** Tokens weighted as providers bill them. Each step sends the whole history again, mostly from the cache. */
export function budgetedTokens(usage: TokenUsage): number {
  return Math.ceil(costOf(TOKEN_WEIGHTS, usage));
}

/** The budget that forbids a further step. A model that made do with exactly its calls may still answer. */
export function spentBudget(turn: Turn): BudgetKind | undefined {
  if (isOutOfTokens(turn)) return "max_tokens";
  if (turn.outOfCalls) return "max_tool_calls";
  return turn.steps >= (turn.request.budget.max_turns ?? Infinity) ? "max_turns" : undefined;
}

export function isOutOfTokens({ usage, request }: Turn): boolean {
  return budgetedTokens(usage) >= request.budget.max_tokens;
}
