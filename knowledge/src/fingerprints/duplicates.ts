import { bigrams, jaccardOfSets } from "../ngrams.ts";
import { normalizeFactText, rounded } from "./fact-text.ts";
import { type FactFingerprint, factKeys } from "./fingerprint.ts";

/** A question with its answer, or a fact that stands as both. */
export interface ComparedEntry {
  id: string;
  category: string;
  title: string;
  question: string;
  answer: string;
  fingerprint?: FactFingerprint;
}

export interface DuplicateMatch {
  existing_id: string;
  similarity: number;
  /** It is so near that nobody needs to be asked. */
  auto_mergeable: boolean;
}

const HIGH_SIMILARITY = 0.72;
const NEARLY_IDENTICAL = 0.92;

/** Each of an import's entries is compared with the same stored ones. */
const tokensOfEntries = new WeakMap<ComparedEntry, Set<string>>();

export function dedupTokenSet(text: string): Set<string> {
  const runs = [...normalizeFactText(text).matchAll(/[a-z0-9]{2,}|([\u4e00-\u9fa5]+)/g)];
  return new Set(runs.flatMap(([word, chinese]) => (chinese === undefined ? [word] : bigrams(chinese))));
}

/** An entry that states no hard fact differs from no other in its facts. */
export function sameFacts(a: Pick<ComparedEntry, "fingerprint">, b: Pick<ComparedEntry, "fingerprint">): boolean {
  const [left, right] = [factKeys(a.fingerprint), factKeys(b.fingerprint)];
  if (left.length === 0 || right.length === 0) return true;
  return left.length === right.length && left.every((key) => right.includes(key));
}

/** Entries that state different amounts, durations or rates are never duplicates, however alike their words. */
export function matchAgainstExisting(
  candidate: ComparedEntry,
  existing: readonly ComparedEntry[],
): DuplicateMatch | undefined {
  const tokens = tokensOf(candidate);
  // In a script that gives no tokens, any two entries would be the same.
  if (tokens.size === 0) return undefined;
  let best: { entry: ComparedEntry; similarity: number } | undefined;
  for (const entry of existing) {
    if (entry.category !== candidate.category || entry.id === candidate.id || !sameFacts(candidate, entry)) continue;
    const similarity = jaccardOfSets(tokens, tokensOf(entry));
    if (similarity >= HIGH_SIMILARITY && similarity > (best?.similarity ?? 0)) best = { entry, similarity };
  }
  if (!best) return undefined;
  const { entry, similarity } = best;
  const auto_mergeable = similarity >= NEARLY_IDENTICAL && titleKey(entry) === titleKey(candidate);
  return { existing_id: entry.id, similarity: rounded(similarity, 2), auto_mergeable };
}

function tokensOf(entry: ComparedEntry): Set<string> {
  const tokens = tokensOfEntries.get(entry) ?? dedupTokenSet(`${entry.question} ${entry.answer}`);
  tokensOfEntries.set(entry, tokens);
  return tokens;
}

function titleKey({ title }: ComparedEntry): string {
  return normalizeFactText(title).replace(/[^\p{L}\p{N}]/gu, "");
}
