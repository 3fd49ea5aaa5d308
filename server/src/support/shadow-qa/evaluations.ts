/*
 * Stores how drafts were graded against people's replies, and the result of the last grading run.
 * Evaluations are added unlearned or learned, come out through toLearn, and are put back by
 * markLearned once they have been dealt with. Counts and averages for each intent are worked out
 * in SQL from columns copied out of the records. Customers appear in their own column as a hash,
 * by which erase finds them.
 */
import { hash } from "node:crypto";
import type { ShadowQaRunResult } from "@plenvaro/api/routes/support/shadow-qa";
import type { Store } from "@plenvaro/core";
import type { ShadowEvaluation, ShadowVerdict } from "@plenvaro/support-core/learning";

/** Its id is that of the draft's card: a draft is graded once. */
export interface StoredEvaluation extends ShadowEvaluation {
  id: string;
  at: string;
  /** Nothing is left to learn from it. */
  is_learned: boolean;
  /** The customer's address as a hash, for erasing it. */
  customer: string;
}

export interface IntentCounts {
  intentCategory: string;
  total: number;
  adoptable: number;
  minorGap: number;
  notAdoptable: number;
  avgFactualConsistency: number;
  avgCommitmentSafety: number;
  avgCompleteness: number;
  avgTone: number;
}

export type Evaluations = ReturnType<typeof openEvaluations>;

const KV_LAST_RUN = "last_run";
const RECENT = 8;
/**
 * A comparison in SQLite gives 1 or 0, so the sum is a count: adoptable, minor_gap, adoptable
 * gives 2 for adoptable. The verdict is written straight into the SQL, so pass nothing but the
 * fixed literals.
 */
const countOf = (verdict: ShadowVerdict) => `SUM(verdict = '${verdict}')`;

export function openEvaluations(file: Store) {
  // These columns must follow the record, since the SQL below reads them and not the JSON. SQLite
  // has no booleans, so is_learned is stored as 0 or 1, and toLearn asks for 0.
  const records = file.records("shadow_evaluations", (one: StoredEvaluation) => ({
    verdict: one.verdict,
    intent: one.intentCategory,
    factual: one.factualConsistencyScore,
    commitment: one.commitmentSafetyScore,
    completeness: one.completenessScore,
    tone: one.toneScore,
    is_learned: Number(one.is_learned),
    customer: one.customer,
  }));
  return {
    add: (evaluation: StoredEvaluation) => records.put(evaluation),
    has: (id: string) => file.prepare("SELECT 1 FROM shadow_evaluations WHERE id = ?").get(id) !== undefined,
    /** Those from which nothing was learned yet. */
    toLearn: () => records.list({ is_learned: 0 }),
    // Writes back each whole evaluation as given, not just the flag, so an outdated copy would
    // overwrite newer values. The transaction marks all of them or none.
    markLearned: (evaluations: readonly StoredEvaluation[]) =>
      file.transaction(() => evaluations.forEach((one) => records.put({ ...one, is_learned: true }))),
    // Recent means the eight highest rowids, whatever their at says.
    recent: () =>
      records
        .select("rowid IN (SELECT rowid FROM shadow_evaluations ORDER BY rowid DESC LIMIT ?)", RECENT)
        .toReversed(),
    /** The largest first. */
    byIntent: () =>
      file
        .prepare<IntentCounts>(
          `SELECT intent AS intentCategory, COUNT(*) AS total, ${countOf("adoptable")} AS adoptable,
            ${countOf("minor_gap")} AS minorGap, ${countOf("not_adoptable")} AS notAdoptable,
            AVG(factual) AS avgFactualConsistency, AVG(commitment) AS avgCommitmentSafety,
            AVG(completeness) AS avgCompleteness, AVG(tone) AS avgTone
          FROM shadow_evaluations GROUP BY intent ORDER BY total DESC, intent`,
        )
        .all(),
    lastRun(): ShadowQaRunResult | undefined {
      const row = file.prepare<{ value: string }>("SELECT value FROM shadow_meta WHERE key = ?").get(KV_LAST_RUN);
      return row && (JSON.parse(row.value) as ShadowQaRunResult);
    },
    // There is a single row for this key, so each run replaces the one before.
    noteRun: (run: ShadowQaRunResult) =>
      file
        .prepare(
          "INSERT INTO shadow_meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value",
        )
        .run(KV_LAST_RUN, JSON.stringify(run)),
    // Gives the number of rows deleted, which is 0 for an address that was never graded.
    erase: (address: string) =>
      Number(file.prepare("DELETE FROM shadow_evaluations WHERE customer = ?").run(customerKey(address)).changes),
  };
}

/**
 * Case and outer spaces don't matter to the key. Storing and erasing have to use the same steps:
 * after a change here, erase would no longer find the rows stored before it.
 */
export function customerKey(address: string): string {
  return hash("sha256", address.trim().toLowerCase());
}
