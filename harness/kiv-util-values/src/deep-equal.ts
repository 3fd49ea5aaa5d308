/** Whether two JSON values have the same structure. The order of members doesn't matter. */
export function deepEqualJson(a: unknown, b: unknown): boolean {
  // Pairs wait on a list instead of in recursive calls, so deep nesting can't exhaust the call
  // stack.
  const waiting: unknown[] = [a, b];
  while (waiting.length > 0) {
    // Pairs are pushed left then right, so they come off the other way round.
    const right = waiting.pop();
    const left = waiting.pop();
    if (left === right) continue;
    if (!isContainer(left) || !isContainer(right) || Array.isArray(left) !== Array.isArray(right)) return false;
    const keys = Object.keys(left);
    if (keys.length !== Object.keys(right).length) return false;
    for (const key of keys) {
      // With equal counts, finding each left key on the right proves the key sets equal.
      if (!Object.hasOwn(right, key)) return false;
      waiting.push(left[key], right[key]);
    }
  }
  return true;
}

function isContainer(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}
