/*
 * Judges whether a person's recent decisions on cards have earned autopilot. Cards become entries
 * through autopilotOutcomeOf, which leaves out those without a person's decision.
 * evaluateAutopilot then orders the entries and counts unchanged approvals from the newest back to
 * the first other outcome. Nothing is stored: the verdict follows from the history and the rule
 * alone.
 */
import type { ApprovalItem } from "@plenvaro/contracts";

export type AutopilotOutcome = "approved" | "edited" | "rejected" | "failed";

/** One card that a person decided. */
export interface AutopilotEntry {
  id: string;
  at: string;
  outcome: AutopilotOutcome;
}

export interface AutopilotRule {
  /** How many cards in a row have to be approved unchanged. */
  needed: number;
  /** Only cards that changed after this time count. */
  since?: string;
}

export interface AutopilotVerdict {
  eligible: boolean;
  streak: number;
  needed: number;
  sample_ids: string[];
  why: string;
}

type DecidedCard = Pick<ApprovalItem, "id" | "state" | "updated_at" | "decision" | "apply">;

const BREAKS = { rejected: "被你驳回了", edited: "你改过才批", failed: "批了但没施行成功" };

/** Nothing for a card that no person has approved or rejected. */
export function autopilotOutcomeOf(card: DecidedCard): AutopilotEntry | undefined {
  const outcome = outcomeOf(card);
  return outcome && { id: card.id, at: card.updated_at, outcome };
}

function outcomeOf({ state, decision, apply }: DecidedCard): AutopilotOutcome | undefined {
  if (!decision || decision.by === "mandate") return undefined;
  // Failure is tested first, so an approved card whose last attempt failed counts as failed.
  // Earlier attempts aren't looked at.
  if (state === "apply_failed" || apply?.attempts.at(-1)?.result === "failed") return "failed";
  const { action, edited_payload } = decision;
  if (action === "reject") return "rejected";
  // A plain approve that carries an edited payload is still an edit and ends the streak.
  if (action === "approve_edited" || state === "approved_edited" || edited_payload !== undefined) return "edited";
  return action === "approve" ? "approved" : undefined;
}

export function evaluateAutopilot(history: readonly AutopilotEntry[], rule: AutopilotRule): AutopilotVerdict {
  const needed = Math.max(1, Math.trunc(rule.needed));
  // Times are compared as strings, so they must share one sortable format. Equal times fall back
  // to the id, which keeps the order fixed.
  const newestFirst = history
    .filter(({ at }) => rule.since === undefined || at > rule.since)
    .sort((a, b) => descending(a.at, b.at) || descending(a.id, b.id));
  const breaker = newestFirst.find(({ outcome }) => outcome !== "approved");
  // With needed 3 and approved, approved, edited from the newest, the streak is 2: not eligible,
  // with two sample ids.
  const streak = breaker ? newestFirst.indexOf(breaker) : newestFirst.length;
  const sample_ids = newestFirst.slice(0, Math.min(streak, needed)).map(({ id }) => id);
  return { eligible: streak >= needed, streak, needed, sample_ids, why: whyOf(streak, needed, breaker?.outcome) };
}

function whyOf(streak: number, needed: number, breaker: AutopilotOutcome = "approved"): string {
  if (streak >= needed) return `最近 ${needed} 张同类卡你都原样批了，没改过、没驳回、施行也都成功了`;
  if (breaker === "approved") return `已经连着原样批了 ${streak} 张，还差 ${needed - streak} 张`;
  return `最近一张${BREAKS[breaker]}，要重新连着原样批满 ${needed} 张`;
}

function descending(a: string, b: string): number {
  return a === b ? 0 : a > b ? -1 : 1;
}
