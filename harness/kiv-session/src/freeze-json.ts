/**
 * Freezes a JSON value in place.
 *
 * A log freezes every event that it takes, and long answers are mostly lists of texts. So, unlike a freeze for any value,
 * this one keeps no book of where it has been: what is frozen already counts as frozen all through.
 */
export function freezeJson<Value>(value: Value): Value {
  const waiting: unknown[] = [value];
  while (waiting.length > 0) {
    const next = waiting.pop();
    if (typeof next !== "object" || next === null || Object.isFrozen(next)) continue;
    const members: unknown[] = Array.isArray(next) ? next : Object.values(next);
    for (const member of members) {
      if (typeof member === "object" && member !== null) waiting.push(member);
    }
    // Lists are slower to read once they are frozen.
    Object.freeze(next);
  }
  return value;
}
