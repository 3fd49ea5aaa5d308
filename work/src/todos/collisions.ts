/*
 * Finds work in progress that resembles a given subject and says why. Each item of the pool is
 * compared by shared references, by key words, and by position and day; every test that holds adds
 * a key, and items without a key are dropped. The rest are ranked by `bestFirst`, and
 * `collisionReason` turns the keys into text. Nothing is stored or read here: the caller supplies
 * the pool and the time zone offset.
 */
import { referenceKey, type RecordRef } from "@plenvaro/contracts";
import { stem } from "@plenvaro/contracts/text";
import { startOfDay } from "../local-time.ts";
import { recallTokens } from "../recall/terms.ts";
import type { Loose } from "../records/fields.ts";

/** Work that somebody is doing. */
export interface InProgressItem {
  id: string;
  title: string;
  owner: string;
  /** What it points at. */
  refs: RecordRef[];
  started_at: string;
  last_activity: string;
  position_id?: string;
  /** "todo" or "matter". */
  item_kind?: string;
}

export type CollisionKey = "object" | "semantic" | "position_day";

export interface SimilarCandidate extends InProgressItem {
  keys: CollisionKey[];
  /** From 0 to 1. */
  similarity: number;
}

export interface SimilarSearch {
  subject: Loose<{
    title: string;
    note?: string;
    refs?: readonly RecordRef[];
    position_id?: string;
    item_kind?: string;
    at: string;
  }>;
  pool: readonly InProgressItem[];
  exclude_ids?: readonly string[] | undefined;
  tz_offset_minutes: number;
}

/**
 * Has to be exceeded, not just met: 3 shared words out of 5 give exactly 0.6 and don't count. The
 * lower threshold below is enough when met.
 */
const SEMANTIC_THRESHOLD = 0.6;
/** Enough where position and day speak for it as well. */
const CORROBORATION_THRESHOLD = 0.3;

const EMPTY_WORDS = new Set(["the", "an", "to", "of", "for", "and", "in", "on", "with", "please"]);
const PARTICLES = /一下|帮我|麻烦|[的了吧呢]/g;

/**
 * The order of the entries is also the order of the reasons in `collisionReason`, whatever the
 * order of the keys.
 */
const REASONS: Record<CollisionKey, string> = {
  object: "指着同一个对象",
  semantic: "说的是同一件事",
  position_day: "同岗位同一天的同类活",
};

/** The best first. */
export function findInProgressSimilar(search: SimilarSearch): SimilarCandidate[] {
  const { subject, pool, exclude_ids = [], tz_offset_minutes } = search;
  // The subject's note counts but an item has only its title, so a long note adds unmatched words
  // and lowers the similarity.
  const words = keyWordsOf(`${subject.title} ${subject.note ?? ""}`);
  const refs = new Set(subject.refs?.map(referenceKey));
  const dayOf = (time: string) => startOfDay(Date.parse(time), tz_offset_minutes);
  const isOfPositionAndDay = (item: InProgressItem) =>
    subject.position_id !== undefined &&
    item.position_id === subject.position_id &&
    dayOf(item.started_at) === dayOf(subject.at) &&
    (subject.item_kind === undefined || item.item_kind === subject.item_kind);

  return pool
    .filter(({ id }) => !exclude_ids.includes(id))
    .map((item) => {
      // The tests are independent, so one item can earn all three keys. A shared reference is
      // enough even at similarity 0, while position and day need some likeness of the words.
      const similarity = similarityOf(words, keyWordsOf(item.title));
      const keys: CollisionKey[] = [];
      if (item.refs.some((ref) => refs.has(referenceKey(ref)))) keys.push("object");
      if (similarity > SEMANTIC_THRESHOLD) keys.push("semantic");
      if (similarity >= CORROBORATION_THRESHOLD && isOfPositionAndDay(item)) keys.push("position_day");
      return { ...item, keys, similarity };
    })
    .filter(({ keys }) => keys.length > 0)
    .sort(bestFirst);
}

export function collisionReason({ keys }: Pick<SimilarCandidate, "keys">): string {
  return Object.entries(REASONS)
    .filter(([key]) => keys.includes(key as CollisionKey))
    .map(([, reason]) => reason)
    .join("、");
}

/** The collision key: two texts with the same key words have similarity 1. A script without key words is taken whole. */
function keyWordsOf(text: string): Set<string> {
  // Normalizing first makes full-width and half-width forms, and upper and lower case, compare as
  // equal.
  const plain = text.normalize("NFKC").toLowerCase().trim();
  const words = recallTokens(plain.replaceAll(PARTICLES, "")).filter((word) => !EMPTY_WORDS.has(word));
  // Falling back to the whole text keeps the set from being empty, so the division in
  // `similarityOf` can't be 0 by 0.
  return new Set(words.length > 0 ? words.map(stem) : [plain]);
}

/**
 * Shared words over all distinct words: sets of 3 and 4 with 2 in common give 2 / (3 + 4 - 2) =
 * 0.4.
 */
function similarityOf(a: Set<string>, b: Set<string>): number {
  const shared = a.intersection(b).size;
  return shared / (a.size + b.size - shared);
}

function bestFirst(a: SimilarCandidate, b: SimilarCandidate): number {
  // More keys outrank a higher similarity: two keys at 0.4 come before one at 0.9. Then the latest
  // activity decides, and the smaller id last, which keeps the order stable. A difference of 0, or
  // NaN from a time that doesn't parse, falls through to the next criterion.
  return (
    b.keys.length - a.keys.length ||
    b.similarity - a.similarity ||
    Date.parse(b.last_activity) - Date.parse(a.last_activity) ||
    Number(a.id > b.id) - Number(a.id < b.id)
  );
}
