/*
 * Scores how alike catalogue entries are, to find what resembles a query, or pairs that do the
 * same job. Everything goes through `scoreSplit`: the likeness of the wording, plus a fixed bonus
 * for an equal trigger and for an equal target. `findSimilar` and `findDuplicates` then drop
 * superseded entries, keep scores at or above a threshold and sort them with ties broken by id, so
 * the order of the input doesn't show. `matchesText` is a plain search beside this and uses no
 * score.
 */
import type { CatalogEntry } from "./entry.ts";
import { keySimilarity, keyTokens } from "./key-words.ts";

export const SIMILAR_THRESHOLD = 0.7;
export const DUPLICATE_THRESHOLD = 0.8;
export const DEFAULT_LIMIT = 5;
/** Together they stay below the thresholds: many different things happen at nine. */
export const BONUS = { trigger: 0.2, target: 0.2 } as const;
const SHARED_WORDS_SHOWN = 4;

export interface Score {
  similarity: number;
  keys: ("kind" | "semantic" | "trigger" | "target")[];
  reasons: string[];
}

type Comparable = Pick<CatalogEntry, "kind" | "title" | "trigger" | "target"> & { summary?: string | undefined };

export interface SimilarQuery extends Comparable {
  workspace_id: string;
  exclude_id?: string;
  threshold?: number;
  limit?: number;
}

export interface SimilarHit extends Score {
  entry: CatalogEntry;
}

export interface DuplicatePair extends Omit<Score, "keys"> {
  a: CatalogEntry;
  b: CatalogEntry;
  /**
   * Holds for each pair, since `findDuplicates` leaves out entries without positions or recent
   * runs before it compares.
   */
  both_in_use: true;
}

/** Splitting into words is the slow part, so it is done once for an entry, and not once for each pair. */
interface Split<Thing extends Comparable = Comparable> {
  thing: Thing;
  titleWords: Set<string>;
  allWords: Set<string>;
}

export function score(a: Comparable, b: Comparable): Score {
  return scoreSplit(split(a), split(b));
}

/** Best first. */
export function findSimilar(query: SimilarQuery, entries: readonly CatalogEntry[]): SimilarHit[] {
  // The filters come before the limit, so an excluded or superseded entry never takes up a place.
  const { workspace_id, exclude_id, threshold = SIMILAR_THRESHOLD, limit = DEFAULT_LIMIT } = query;
  return entries
    .filter((entry) => entry.workspace_id === workspace_id && entry.id !== exclude_id && !entry.superseded_by)
    .map((entry) => ({ entry, ...score(query, entry) }))
    .filter(({ similarity }) => similarity >= threshold)
    .sort((x, y) => y.similarity - x.similarity || byId(x.entry, y.entry))
    .slice(0, limit);
}

/** Compares every pair, so give it one brand's entries at a time. */
export function findDuplicates(
  entries: readonly CatalogEntry[],
  { threshold = DUPLICATE_THRESHOLD, limit }: { threshold?: number; limit?: number | undefined } = {},
): DuplicatePair[] {
  const live = entries.filter((entry) => !entry.superseded_by && inUse(entry)).map(split);
  // Each entry meets only those after it, so no pair comes twice and none is compared with itself.
  const pairs = live.flatMap((a, index) =>
    live.slice(index + 1).flatMap((b): DuplicatePair[] => {
      if (a.thing.workspace_id !== b.thing.workspace_id) return [];
      const { similarity, reasons } = scoreSplit(a, b);
      return similarity < threshold ? [] : [{ a: a.thing, b: b.thing, similarity, both_in_use: true, reasons }];
    }),
  );
  // Without a limit, `slice` keeps every pair.
  return pairs.sort((x, y) => y.similarity - x.similarity || byId(x.a, y.a) || byId(x.b, y.b)).slice(0, limit);
}

export function matchesText(entry: CatalogEntry, text: string): boolean {
  const wanted = text.trim().toLowerCase();
  // The id counts only here, not in the comparison by words below. An empty text is contained in
  // everything and so matches every entry.
  if (`${textOf(entry)} ${entry.id}`.toLowerCase().includes(wanted)) return true;
  const wantedWords = keyTokens(wanted);
  // Every wanted word must occur, in whatever order. The size check matters because an empty set
  // is a subset of any set, so a text of fillers alone would match everything.
  return wantedWords.size > 0 && wantedWords.isSubsetOf(keyTokens(textOf(entry)));
}

export function byId(a: { id: string }, b: { id: string }): number {
  return Number(a.id > b.id) - Number(a.id < b.id);
}

function scoreSplit(a: Split, b: Split): Score {
  // Scores 0 whatever the words, so a schedule never resembles a workflow.
  if (a.thing.kind !== b.thing.kind) return { similarity: 0, keys: [], reasons: [] };
  const { trigger, target } = a.thing;
  // The better of the two counts, so that long, differing summaries can't hide equal titles.
  const semantic = Math.max(keySimilarity(a.titleWords, b.titleWords), keySimilarity(a.allWords, b.allWords));
  const matches: [key: Score["keys"][number], amount: number, reason: string][] = [];
  if (semantic > 0) matches.push(["semantic", semantic, wordingReason(a, b, semantic)]);
  if (isSameKey(trigger, b.thing.trigger)) matches.push(["trigger", BONUS.trigger, `触发时机相同（${trigger}）`]);
  if (isSameKey(target, b.thing.target)) matches.push(["target", BONUS.target, `针对同一个对象（${target}）`]);
  // Wording at 0.5 with the same trigger makes 0.7: enough for `findSimilar` by default, but not
  // for `findDuplicates`. The sum can pass 1 and is capped below. It is also rounded before
  // callers compare it, so 0.696 counts as 0.7.
  const total = matches.reduce((sum, [, amount]) => sum + amount, 0);
  return {
    similarity: Math.round(Math.min(1, total) * 100) / 100,
    keys: ["kind", ...matches.map(([key]) => key)],
    reasons: matches.map(([, , reason]) => reason),
  };
}

/** Any likeness of the wording comes from shared words, so there always are some to show. */
function wordingReason(a: Split, b: Split, similarity: number): string {
  const shared = [...a.allWords].filter((word) => b.allWords.has(word)).slice(0, SHARED_WORDS_SHOWN);
  return `说的像是同一件事（${shared.join("、")}，词重合 ${Math.round(similarity * 100)}%）`;
}

function split<Thing extends Comparable>(thing: Thing): Split<Thing> {
  return { thing, titleWords: keyTokens(thing.title), allWords: keyTokens(textOf(thing)) };
}

function textOf({ title, summary = "" }: Comparable): string {
  return `${title} ${summary}`;
}

function isSameKey(a: string | undefined, b: string | undefined): boolean {
  const norm = (key: string) => key.trim().replace(/\s+/g, " ").toLowerCase();
  // Two missing keys are no match, or entries without a trigger would all earn the bonus.
  return a !== undefined && b !== undefined && norm(a) === norm(b);
}

function inUse({ used_by_positions, runs_30d }: CatalogEntry): boolean {
  return used_by_positions.length > 0 || runs_30d > 0;
}
