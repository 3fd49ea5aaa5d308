import { DAY_MS } from "@plenvaro/contracts/durations";

export type LessonStrength = "strong" | "medium" | "weak";

/** What a lesson starts with. "strong": a person said so. "medium": a person's edit shows it. "weak": an agent thinks so. */
export const STRENGTH_CONFIDENCE: Readonly<Record<LessonStrength, number>> = { strong: 0.7, medium: 0.5, weak: 0.3 };
export const CONFIRMATION_STEP = 0.15;
export const CONFIDENCE_CAP = 0.99;
export const IGNORE_DECAY = 0.7;
/** Above this, two texts are the same lesson. */
export const MERGE_SIMILARITY = 0.6;
export const PROMOTION_CRITERIA = { min_confidence: 0.9, min_adoptions: 5, min_contributors: 2, min_age_days: 14 };

/** A section with one of these in its heading states a policy, which is for people to set and not to be learned. */
const POLICY_KEYWORDS = ["政策", "红线", "合规", "法律", "额度", "审批", "policy", "compliance", "legal"];

export interface PromotionCriteria {
  confidence: number;
  adoptions: number;
  contributors: number;
  age_days: number;
  passed: boolean;
  missing: string[];
}

/** From 0 to 1: the Jaccard index of their words. Chinese has no blanks, so there a word is a pair of characters. */
export function textSimilarity(a: string, b: string): number {
  const [first, second] = [tokensOf(a), tokensOf(b)];
  const all = first.union(second).size;
  return all === 0 ? 0 : first.intersection(second).size / all;
}

export function tokensOf(text: string): Set<string> {
  const folded = text.normalize("NFKC").toLowerCase();
  const pairs = (folded.match(/\p{Script=Han}+/gu) ?? []).flatMap((run) =>
    Array.from({ length: Math.max(run.length - 1, 1) }, (_, index) => run.slice(index, index + 2)),
  );
  const words = folded.replace(/\p{Script=Han}+/gu, " ").match(/[\p{L}\p{N}]+/gu) ?? [];
  return new Set([...pairs, ...words]);
}

export function isPolicyHeading(heading: string): boolean {
  return POLICY_KEYWORDS.some((keyword) => heading.toLowerCase().includes(keyword));
}

export function isSameLesson(a: string, b: string): boolean {
  return textSimilarity(a, b) > MERGE_SIMILARITY;
}

/** An item joins the first cluster whose first item says the same. */
export function clusterBySimilarity<Item extends { text: string }>(items: readonly Item[]): Item[][] {
  const clusters: [Item, ...Item[]][] = [];
  for (const item of items) {
    const cluster = clusters.find(([first]) => isSameLesson(first.text, item.text));
    if (cluster) cluster.push(item);
    else clusters.push([item]);
  }
  return clusters;
}

/** Whether a group of lessons has earned a place in a wider layer. */
export function criteriaOf(
  lessons: readonly { confidence: number; confirmations: number; created_at: string }[],
  contributors: readonly string[],
  now: string,
): PromotionCriteria {
  const { min_confidence, min_adoptions, min_contributors, min_age_days } = PROMOTION_CRITERIA;
  const confidence = Math.max(0, ...lessons.map((lesson) => lesson.confidence));
  const adoptions = lessons.reduce((sum, { confirmations }) => sum + confirmations, 0);
  const age = Date.parse(now) - Math.min(...lessons.map(({ created_at }) => Date.parse(created_at)));
  const age_days = Number.isFinite(age) ? age / DAY_MS : 0;
  const missing = [
    confidence < min_confidence && `置信度 < ${min_confidence}`,
    adoptions < min_adoptions && `采用次数 < ${min_adoptions}`,
    contributors.length < min_contributors && `贡献者 < ${min_contributors}`,
    age_days < min_age_days && `存在时间 < ${min_age_days} 天`,
  ].filter((message) => message !== false);
  return { confidence, adoptions, contributors: contributors.length, age_days, passed: missing.length === 0, missing };
}
