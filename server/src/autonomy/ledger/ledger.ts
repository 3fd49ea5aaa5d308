import type { Store } from "@plenvaro/core";
import type { DecisionInput, HumanOutcome, TagDecision, TagStats } from "./records.ts";
import { tagDecisionsIn } from "./tag-decisions.ts";
import { tagPoliciesIn } from "./tag-policies.ts";

export type AutonomyTagLedger = ReturnType<typeof createAutonomyTagLedger>;

/** How many of the latest decisions make up a tag's record. */
const RECORD_LENGTH = 50;

const OF_TAG = "FROM tag_decisions WHERE workspace_id = ? AND role_id = ? AND tag_key = ?";

/** The policies of the tags of all brands, and what became of each tagged card. Everything is done when it returns. */
export function createAutonomyTagLedger(store: Store) {
  const policies = tagPoliciesIn(store);
  const decisions = tagDecisionsIn(store);
  const latestSamples = store.prepare<{ human_outcome: HumanOutcome; decided_at: string }>(`
    SELECT human_outcome, decided_at ${OF_TAG} AND human_outcome IN ('clean_human_pass', 'edited_major', 'rejected')
    AND decided_at > ? ORDER BY decided_at DESC LIMIT ${RECORD_LENGTH}`);
  const negatives = store.prepare<{ count: number }>(
    `SELECT count(*) AS count ${OF_TAG} AND external_outcome = 'negative' AND external_at >= ?`,
  );

  return {
    ...policies,
    ...decisions,

    recordDecision: (input: DecisionInput): TagDecision =>
      store.transaction(() => {
        policies.ensurePolicy({ ...input, now: input.created_at });
        return decisions.putDecision(input);
      }),

    /**
     * Of exactly this tag. Samples are what people approved, edited or rejected since it was last demoted: trust that
     * was lost is earned anew. A bad outcome counts until a whole record of samples has followed it.
     */
    getTagStats(workspace_id: string, role_id: string, tag_key: string): { stats: TagStats } {
      const since = policies.getPolicy(workspace_id, role_id, tag_key)?.demoted_at ?? "";
      const samples = latestSamples.all(workspace_id, role_id, tag_key, since);
      const clean_passes = samples.filter(({ human_outcome }) => human_outcome === "clean_human_pass").length;
      const forgivenBefore = samples[RECORD_LENGTH - 1]?.decided_at ?? "";
      return {
        stats: {
          total_samples: samples.length,
          clean_passes,
          pass_rate: samples.length === 0 ? 0 : clean_passes / samples.length,
          external_negatives: negatives.get(workspace_id, role_id, tag_key, forgivenBefore)?.count ?? 0,
        },
      };
    },
  };
}
