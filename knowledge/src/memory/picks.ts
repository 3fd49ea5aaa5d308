import { cutCharacters } from "@plenvaro/contracts/text";
import { ngramSet } from "../ngrams.ts";
import { compareResident, type MemoryCandidate, newestFirst, RUN_LAYERS } from "./pick-order.ts";

export const MEMORY_RESIDENT_MAX = 24;
export const MEMORY_RESIDENT_CHARS = 2400;
export const MEMORY_LAYER_FLOOR = 2;
export const MEMORY_TASK_CHARS = 2000;
export const MEMORY_RECALL_MAX = 8;
export const MEMORY_TAIL_FRESH_MAX = 3;

/** Of one entry, in a prompt. */
const ENTRY_CHARS = 400;
const FRESH_MS = 7 * 24 * 3_600_000;
/** In a smaller corpus no token counts as common. */
const LEAST_CORPUS = 6;

const STOPWORDS = new Set(
  `the an and or of to in on at for with from by is are was be it this that we you our your my me do can please
   我们 你们 他们 这个 那个 一个 一下 可以 什么 怎么 帮我 请你 的是 就是 还是 已经`.split(/\s+/),
);

export interface RecallHit {
  candidate: MemoryCandidate;
  score: number;
  /** The task's tokens that the entry holds. */
  matched: string[];
}

/** Relevance by entry id; larger is better. */
export type RecallScorer = (tokens: string[]) => ReadonlyMap<string, number>;

export interface MemoryPicks {
  /** What every run of the position sees. */
  resident: MemoryCandidate[];
  /** Of the others: what is new, and what bears on this task. */
  recalled: MemoryCandidate[];
}

export function pickForRun(
  candidates: readonly MemoryCandidate[],
  { taskText, now, scorer }: { taskText: string; now: string; scorer?: RecallScorer },
): MemoryPicks {
  const resident = pickResident(candidates);
  const pool = candidates.filter((candidate) => !resident.includes(candidate));
  const since = new Date(Date.parse(now) - FRESH_MS).toISOString();
  const fresh = newestFirst(pool.filter(({ entry }) => (entry.added_at ?? "") >= since));
  return { resident, recalled: tailPicks(fresh, pickRecall(pool, candidates, taskText, scorer)) };
}

/** On one line, so that an entry can't pass for a heading of the prompt or for several entries. */
export function clippedText({ entry }: MemoryCandidate): string {
  const line = entry.body.replaceAll(/\s+/g, " ").trim();
  return cutCharacters(line, ENTRY_CHARS) === line ? line : `${cutCharacters(line, ENTRY_CHARS - 1)}…`;
}

/** Pinned entries first, then a few of each layer so that none is crowded out, then the rest while there is room. */
export function pickResident(candidates: readonly MemoryCandidate[]): MemoryCandidate[] {
  const ordered = candidates.filter((candidate) => clippedText(candidate) !== "").toSorted(compareResident);
  const layers = RUN_LAYERS.map((name) => ordered.filter(({ layer }) => layer === name));
  const floor = Array.from({ length: MEMORY_LAYER_FLOOR }, (_, round) => layers.flatMap((layer) => layer[round] ?? []));

  const chosen = new Set<MemoryCandidate>();
  let characters = 0;
  for (const candidate of new Set([...ordered.filter(({ pinned }) => pinned), ...floor.flat(), ...ordered])) {
    if (chosen.size === MEMORY_RESIDENT_MAX) break;
    const length = Array.from(clippedText(candidate)).length;
    if (characters + length > MEMORY_RESIDENT_CHARS) continue;
    chosen.add(candidate);
    characters += length;
  }
  return ordered.filter((candidate) => chosen.has(candidate));
}

/** The entries of `pool` that share rare tokens with the task, best first. `corpus` says which tokens are rare. */
export function pickRecall(
  pool: readonly MemoryCandidate[],
  corpus: readonly MemoryCandidate[],
  taskText: string,
  scorer?: RecallScorer,
): RecallHit[] {
  const taskTokens = [...ngramSet(cutCharacters(taskText, MEMORY_TASK_CHARS))].filter(isUseful);
  if (taskTokens.length === 0 || pool.length === 0) return [];

  const frequency = new Map<string, number>();
  for (const { entry } of corpus) {
    for (const token of ngramSet(entry.body)) frequency.set(token, (frequency.get(token) ?? 0) + 1);
  }
  const size = Math.max(corpus.length, 1);
  const rare = new Set(taskTokens.filter((token) => size < LEAST_CORPUS || (frequency.get(token) ?? 0) / size <= 0.5));
  const scores = scorer?.([...rare]);
  const weigh = (tokens: string[]): number =>
    tokens.reduce((sum, token) => sum + Math.log(1 + size / (frequency.get(token) ?? 1)), 0);

  return pool
    .map((candidate) => {
      const matched = [...rare.intersection(ngramSet(candidate.entry.body))];
      return { candidate, matched, score: scores ? (scores.get(candidate.entry.id) ?? 0) : weigh(matched) };
    })
    .filter(({ matched, score }) => matched.length > 0 && score > 0)
    .sort((a, b) => b.score - a.score || compareResident(a.candidate, b.candidate))
    .slice(0, MEMORY_RECALL_MAX);
}

/** The newest few are always taken. Hits come before further fresh ones, which fill the room that is left. */
export function tailPicks(fresh: readonly MemoryCandidate[], hits: readonly RecallHit[]): MemoryCandidate[] {
  const seen = new Set<string>();
  const isUnseen = ({ entry }: MemoryCandidate): boolean => !seen.has(entry.id) && Boolean(seen.add(entry.id));
  const distinctFresh = fresh.filter(isUnseen);
  const room = MEMORY_RECALL_MAX - Math.min(distinctFresh.length, MEMORY_TAIL_FRESH_MAX);
  const byKeyword = hits
    .map(({ candidate }) => candidate)
    .filter(isUnseen)
    .slice(0, room);
  return [...distinctFresh.slice(0, MEMORY_RECALL_MAX - byKeyword.length), ...byKeyword];
}

function isUseful(token: string): boolean {
  return token.length > 1 && !STOPWORDS.has(token);
}
