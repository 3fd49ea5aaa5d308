/*
 * Turns counts for each intent and the decisions on live cards into one report, then into the
 * shape that the API returns. The totals are summed from the intents, and the averages are
 * weighted by how many drafts each intent had. Nothing here reads a store: the caller passes in
 * the counts and the assignments.
 */
import type { ShadowQaReport } from "@plenvaro/api/routes/support/shadow-qa";
import type { Assignment } from "@plenvaro/roles";
import type { IntentCounts } from "./evaluations.ts";

export interface Adoption {
  accepted: number;
  edited: number;
  rejected: number;
}

export interface ShadowReport {
  totalEvaluations: number;
  verdictCounts: { adoptable: number; minor_gap: number; not_adoptable: number };
  adoptableRate: number;
  /**
   * Null while nothing has been graded, so an average of 0 is a real score. The rates have no such
   * mark and give 0 for an empty total.
   */
  averages: { factualConsistency: number; commitmentSafety: number; completeness: number; tone: number } | null;
  byIntentCategory: IntentCounts[];
  liveAdoption: Adoption & { totalDecided: number; firstDraftRate: number };
}

const DECIMALS = 100;

export function shadowReport(byIntentCategory: IntentCounts[], adoption: Adoption): ShadowReport {
  const sumOf = (count: (intent: IntentCounts) => number) =>
    byIntentCategory.reduce((sum, intent) => sum + count(intent), 0);
  const totalEvaluations = sumOf(({ total }) => total);
  // Weights each intent by its number of drafts. Three drafts averaging 0.9 and one at 0.5 give
  // (2.7 + 0.5) / 4 = 0.8, where a plain mean of the two would give 0.7.
  const averageOf = (average: (intent: IntentCounts) => number) =>
    shareOf(
      sumOf((intent) => average(intent) * intent.total),
      totalEvaluations,
    );
  const adoptable = sumOf((intent) => intent.adoptable);
  const totalDecided = adoption.accepted + adoption.edited + adoption.rejected;
  return {
    totalEvaluations,
    verdictCounts: {
      adoptable,
      minor_gap: sumOf(({ minorGap }) => minorGap),
      not_adoptable: sumOf(({ notAdoptable }) => notAdoptable),
    },
    adoptableRate: shareOf(adoptable, totalEvaluations),
    averages:
      totalEvaluations === 0
        ? null
        : {
            factualConsistency: averageOf((intent) => intent.avgFactualConsistency),
            commitmentSafety: averageOf((intent) => intent.avgCommitmentSafety),
            completeness: averageOf((intent) => intent.avgCompleteness),
            tone: averageOf((intent) => intent.avgTone),
          },
    byIntentCategory,
    liveAdoption: { ...adoption, totalDecided, firstDraftRate: shareOf(adoption.accepted, totalDecided) },
  };
}

/**
 * The totals arrive already rounded by shareOf. The averages of each intent are still raw, because
 * the weighting above needs them unrounded, so they are rounded here.
 */
export function reportToContract(report: ShadowReport): ShadowQaReport {
  const { totalEvaluations: total, verdictCounts, adoptableRate, averages, byIntentCategory, liveAdoption } = report;
  const { totalDecided: decided, firstDraftRate: first_draft_rate, accepted, edited, rejected } = liveAdoption;
  return {
    total,
    verdicts: { ...verdictCounts },
    adoptable_rate: adoptableRate,
    averages: averages && {
      factual: averages.factualConsistency,
      commitment: averages.commitmentSafety,
      completeness: averages.completeness,
      tone: averages.tone,
    },
    by_intent: byIntentCategory.map((intent) => ({
      intent_category: intent.intentCategory,
      total: intent.total,
      adoptable: intent.adoptable,
      minor_gap: intent.minorGap,
      not_adoptable: intent.notAdoptable,
      avg_factual: rounded(intent.avgFactualConsistency),
      avg_commitment: rounded(intent.avgCommitmentSafety),
      avg_completeness: rounded(intent.avgCompleteness),
      avg_tone: rounded(intent.avgTone),
    })),
    adoption: { decided, accepted, edited, rejected, first_draft_rate },
  };
}

/** How people decided the cards of those who still hold their positions. */
export function adoptionOfAssignments(
  assignments: readonly Pick<Assignment, "revoked_at" | "automation_state">[],
): Adoption {
  const sum: Adoption = { accepted: 0, edited: 0, rejected: 0 };
  for (const { revoked_at, automation_state } of assignments) {
    // A revoked assignment is given an empty list, so its past decisions drop out of the sums.
    for (const { adoption } of revoked_at === undefined ? Object.values(automation_state) : []) {
      sum.accepted += adoption.accepted;
      sum.edited += adoption.edited;
      sum.rejected += adoption.rejected;
    }
  }
  return sum;
}

/**
 * Keeps an empty report at 0, since 0 / 0 would be NaN, which JSON turns into null.
 */
function shareOf(part: number, whole: number): number {
  return whole === 0 ? 0 : rounded(part / whole);
}

/**
 * Two decimals: 2 of 3 becomes 66.67, then 67, then 0.67.
 */
function rounded(value: number): number {
  return Math.round(value * DECIMALS) / DECIMALS;
}
