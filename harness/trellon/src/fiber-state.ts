/**
 * Numbers a fiber's states and turns numbers back into text, so `names` must follow the order of
 * the numbers.
 */
const names = ["pending", "loading", "active", "failed", "disposed", "unloading"] as const;

/** The numbers are compared by other packages. */
export const FiberState = { pending: 0, loading: 1, active: 2, failed: 3, disposed: 4, unloading: 5 } as const;
export type FiberState = (typeof FiberState)[keyof typeof FiberState];

/**
 * The state is the index: 3 gives "failed".
 */
export function fiberStateName(state: FiberState): (typeof names)[number] {
  return names[state];
}
