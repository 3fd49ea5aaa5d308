import { MIN_CANDIDATE_CHARS } from "../candidates/build-candidate.ts";
import { isNoInformation } from "../candidates/no-information.ts";
import { topicOf } from "../candidates/topics.ts";

/** A customer's question, and what a colleague answered. */
export interface HistoryPair {
  question: string;
  human_answer: string;
  at: string;
  thread_id: string;
  /** The names that the customer's mails show. */
  customer?: string;
}

/** The pairs about one topic. */
export interface HistoryCluster {
  category: string;
  size: number;
  /** The newest of them. */
  examples: HistoryPair[];
  /** Of all of them, the newest first. */
  thread_ids: string[];
}

export interface HistoryPlan {
  minClusterSize?: number;
  maxClusters?: number;
}

/** What was answered only once or twice is no rule yet. */
const MIN_CLUSTER_SIZE = 3;
/** Each costs a call of the model. */
const MAX_CLUSTERS = 12;
const EXAMPLES_PER_CLUSTER = 8;

export function clusterHistory(
  pairs: readonly HistoryPair[],
  { minClusterSize = MIN_CLUSTER_SIZE, maxClusters = MAX_CLUSTERS }: HistoryPlan = {},
): HistoryCluster[] {
  const telling = pairs.filter(
    ({ question, human_answer: answer }) =>
      question.trim().length >= MIN_CANDIDATE_CHARS &&
      answer.trim().length >= MIN_CANDIDATE_CHARS &&
      !isNoInformation(answer),
  );
  const byTopic = Map.groupBy(telling, ({ question }) => topicOf(question));
  byTopic.delete("other");
  return [...byTopic]
    .filter(([, group]) => group.length >= minClusterSize)
    .sort(([a, { length: ofA }], [b, { length: ofB }]) => ofB - ofA || (a < b ? -1 : 1))
    .slice(0, maxClusters)
    .map(([category, group]) => {
      const newest = group.toSorted((a, b) => Number(a.at < b.at) - Number(a.at > b.at));
      return {
        category,
        size: group.length,
        examples: newest.slice(0, EXAMPLES_PER_CLUSTER),
        thread_ids: newest.map(({ thread_id }) => thread_id),
      };
    });
}
