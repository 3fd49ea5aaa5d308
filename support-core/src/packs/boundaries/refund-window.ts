/*
 * Finds the number of days in which a customer may ask for a refund, and builds the stored form of
 * such a number. `returnWindowPolicy` writes `days` and `fact_card_id` into a policy's value, and
 * `resolveReturnWindow` reads them back under the names that the pack's change gate gives.
 */
import { recordOf } from "@plenvaro/contracts/text";
import { getVerticalPack } from "../get-vertical-pack.ts";
import type { AnsweredPolicy } from "../boundary.ts";
import type { Vertical } from "../vertical-pack.ts";
import { IMPORTED } from "./imported-answers.ts";
import { REFUND_WINDOW } from "./registry.ts";

/**
 * Mostly word stems, matched anywhere in a word and in either case: "erstatt" also finds
 * "Rückerstattung". `reso` alone needs word boundaries, since it is part of many other words.
 */
const RETURNING =
  "refund|return|money[- ]back|exchange|退|返品|返金|rückgabe|rücksend|widerruf|erstatt|retour|rembours|devol|reembols|\\breso\\b|rimbors";
const DAYS = "days?|天|日|tagen?|tage|jours?|días|dias|giorni";

/** A number of days in a clause that speaks of returns: "ships in 3 days, returns within 30 days" holds 30. */
const WINDOW_RE = new RegExp(
  String.raw`(?<![\d.,])(\d{1,3})[\s-]{0,2}(?:(?:calendar|business|working)\s)?(?:${DAYS})` +
    String.raw`(?:(?<=(?:${RETURNING})[^.,;。，；\n]{0,80})|(?=[^.,;。，；\n]{0,60}(?:${RETURNING})))`,
  "i",
);

export interface KnowledgeHit {
  statement: string;
  fact_card_id: string;
  structured?: { return_window_days?: unknown };
}

export interface ReturnWindow {
  days: number;
  /** What the number was read from. */
  fact_card_id?: string;
}

/** The refund window as an imported answer. */
export function returnWindowPolicy(
  days: number,
  at: string,
  fact_card_id?: string,
  boundary_id: string = REFUND_WINDOW,
): AnsweredPolicy {
  const value = { days, ...(fact_card_id !== undefined && { fact_card_id }) };
  return { boundary_id, value, statement: `退款/退货窗口：${days} 天`, ...IMPORTED, answered_at: at };
}

/** What the merchant decided, else what the knowledge says, else the fallback. */
export function resolveReturnWindow({
  policies,
  knowledge_hits,
  fallback,
  vertical,
}: {
  policies: readonly AnsweredPolicy[];
  knowledge_hits: readonly KnowledgeHit[];
  fallback?: number;
  vertical?: Vertical;
}): ReturnWindow {
  const { boundaryId, valuePath, defaultDays } = getVerticalPack(vertical).changeGate.window;
  const value = recordOf(policies.find(({ boundary_id }) => boundary_id === boundaryId)?.value);
  const decided = value[valuePath];
  // Zero is a decision as well: the `faults_only` option stores `days: 0` and ends the search
  // here. A policy without a finite number falls through to the knowledge.
  if (isFiniteNumber(decided)) {
    return { days: decided, ...(typeof value.fact_card_id === "string" && { fact_card_id: value.fact_card_id }) };
  }
  // The order of the hits counts. Within one hit the structured number beats the text, but the
  // text of an earlier hit beats the structured number of a later one.
  for (const { statement, fact_card_id, structured } of knowledge_hits) {
    const stated = structured?.return_window_days;
    if (isFiniteNumber(stated)) return { days: stated, fact_card_id };
    // Takes the first match only. "1400 days" and "2.5 days" give nothing, because a number may
    // not start after a digit, dot or comma.
    const written = WINDOW_RE.exec(statement)?.[1];
    if (written !== undefined) return { days: Number.parseInt(written, 10), fact_card_id };
  }
  return { days: fallback ?? defaultDays };
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
