/** A diff takes time that grows with the square of this. */
const MAX_EDIT_LENGTH = 2000;
/** Among similar lines it also grows with the edit length times the number of lines. */
const MAX_EXTRA_COMPARISONS = 4_000_000;

/** Options for the functions of the `diff` library. */
export interface DiffBounds {
  readonly maxEditLength: number;
  readonly comparator: (left: string, right: string) => boolean;
}

class DiffTooCostly extends Error {}

/**
 * Runs a line diff with a bound on its work, since it blocks the event loop. Nothing when the bound is reached. `size` is
 * at least the number of lines on both sides: one pass over them is always allowed.
 */
export function boundedDiff<Diff>(size: number, diff: (bounds: DiffBounds) => Diff | undefined): Diff | undefined {
  let remaining = size + MAX_EXTRA_COMPARISONS;
  const comparator = (left: string, right: string): boolean => {
    remaining -= 1;
    if (remaining < 0) throw new DiffTooCostly();
    return left === right;
  };
  try {
    return diff({ maxEditLength: MAX_EDIT_LENGTH, comparator });
  } catch (error) {
    if (error instanceof DiffTooCostly) return undefined;
    throw error;
  }
}
