/*
 * Groups old question and answer pairs into topics and asks the given summarize step about one
 * topic after another. Each topic ends up either among the candidates or in skipped with a reason,
 * unless summarize throws, which ends the whole run.
 */
import {
  clusterHistory,
  historyCandidate,
  type HistoryCluster,
  type HistoryPair,
  type HistoryPlan,
  type HistoryPrompt,
  historyPrompt,
  type HistorySummary,
  type KnowledgeCandidate,
} from "@plenvaro/support-core/learning";

export interface HistoryToLearn extends HistoryPlan {
  pairs: readonly HistoryPair[];
  /** The model's step. What it throws ends the learning. */
  summarize: (prompt: HistoryPrompt) => Promise<HistorySummary | undefined>;
  at: string;
  shouldContinue?: () => boolean;
  onProgress?: (done: number, total: number) => void;
}

export interface HistoryLearned {
  clusters: HistoryCluster[];
  candidates: KnowledgeCandidate[];
  skipped: { category: string; reason: "stopped" | "no_summary" | "not_a_candidate" }[];
}

/** Draws the brand's line on each topic from what its people answered before. */
export async function learnFromHistory(input: HistoryToLearn): Promise<HistoryLearned> {
  const { pairs, summarize, at, shouldContinue = () => true, onProgress = () => undefined } = input;
  const clusters = clusterHistory(pairs, input);
  const learned: HistoryLearned = { clusters, candidates: [], skipped: [] };
  for (const [done, cluster] of clusters.entries()) {
    // Asked before each topic, so a stop never cuts off a summary under way. With topics A, B and
    // C and a stop before B, done is 1, and B and C are both skipped as "stopped".
    if (!shouldContinue()) {
      learned.skipped.push(...clusters.slice(done).map(({ category }) => ({ category, reason: "stopped" as const })));
      break;
    }
    onProgress(done, clusters.length);
    const summary = await summarize(historyPrompt(cluster));
    const candidate = summary && historyCandidate(cluster, summary, at);
    if (candidate) learned.candidates.push(candidate);
    else learned.skipped.push({ category: cluster.category, reason: summary ? "not_a_candidate" : "no_summary" });
  }
  // Reached after a stop too, so progress then also ends at the full total.
  onProgress(clusters.length, clusters.length);
  return learned;
}
