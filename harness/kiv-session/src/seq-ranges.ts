/*
 * Packs lists of seqs for storage and unpacks them again. Encoding folds runs of consecutive
 * numbers into pairs of ends; decoding takes unknown input, checks each entry and expands the
 * pairs. Both rely on the same order test: a list that isn't strictly increasing is stored without
 * pairs, so decoding demands order only where it met a pair.
 */
import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import { isCount } from "@quorvane-ai/kiv-util-values";

/** A list of seqs as it is stored: a run of three or more stands as its two ends. */
export type CompactSeqs = readonly (number | readonly [start: number, end: number])[];

/**
 * [3, 4, 5, 9, 10] becomes [[3, 5], 9, 10]: the run of two stays as single numbers.
 */
export function encodeSeqRanges(seqs: readonly SessionSeq[]): CompactSeqs {
  if (!isStrictlyIncreasing(seqs)) return [...seqs];
  const compact: (number | [number, number])[] = [];
  let start = 0;
  while (start < seqs.length) {
    const first = seqs[start] ?? 0;
    let length = 1;
    // Past the end the lookup gives undefined, which equals no number, so the run stops there.
    while (seqs[start + length] === first + length) length += 1;
    if (length >= 3) compact.push([first, first + length - 1]);
    else compact.push(...seqs.slice(start, start + length));
    start += length;
  }
  return compact;
}

/** `maxCount` bounds what a damaged range can expand to. */
export function decodeSeqRanges(compact: unknown, maxCount = Number.MAX_SAFE_INTEGER): SessionSeq[] {
  if (!Array.isArray(compact)) throw new TypeError("sourceEventSeqs must be an array");
  const seqs: number[] = [];
  let hasRange = false;
  for (const entry of compact as unknown[]) {
    if (typeof entry === "number") {
      const seq = checkedSeq(entry);
      if (seqs.length >= maxCount) throw new TypeError("sourceEventSeqs exceeds its event sequence");
      seqs.push(seq);
      continue;
    }
    hasRange = true;
    if (!Array.isArray(entry) || entry.length !== 2) {
      throw new TypeError("sourceEventSeqs range entries must be [start, end] pairs");
    }
    const start = checkedSeq(entry[0]);
    const end = checkedSeq(entry[1]);
    if (end < start) throw new TypeError("sourceEventSeqs ranges require start <= end");
    // Compared before expanding, so that a huge pair fills no memory. With `maxCount` 10 and 4
    // seqs held, [20, 25] still fits and [20, 26] is refused.
    if (end - start >= maxCount - seqs.length) throw new TypeError("sourceEventSeqs range exceeds its event sequence");
    for (let seq = start; seq <= end; seq += 1) seqs.push(seq);
  }
  if (hasRange && !isStrictlyIncreasing(seqs)) {
    throw new TypeError("sourceEventSeqs ranges must be strictly increasing");
  }
  return seqs as SessionSeq[];
}

function checkedSeq(value: unknown): number {
  if (!isCount(value)) throw new TypeError("sourceEventSeqs must hold non-negative safe integers");
  return value;
}

/**
 * Equal neighbours fail; an empty list or a single seq passes.
 */
export function isStrictlyIncreasing(seqs: readonly number[]): boolean {
  for (let place = 1; place < seqs.length; place += 1) {
    if ((seqs[place] ?? 0) <= (seqs[place - 1] ?? 0)) return false;
  }
  return true;
}
