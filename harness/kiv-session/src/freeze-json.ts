/** The platform can't write a frozen value as JSON that is nested some thousand levels deep. */
const MAX_DEPTH = 1000;

/**
 * Freezes a JSON value in place. Fails if it is nested too deeply to be stored.
 *
 * A log freezes every event that it takes, and long answers are mostly lists of texts. So, unlike a freeze for any value,
 * this one keeps no book of where it has been: what is frozen already counts as frozen all through.
 */
export function freezeJson(value: object): void {
  let level = [value];
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > MAX_DEPTH) throw new Error(`what is nested more than ${MAX_DEPTH} levels deep can't be stored`);
    const below: object[] = [];
    for (const item of level) {
      if (Object.isFrozen(item)) continue;
      const members: unknown[] = Array.isArray(item) ? item : Object.values(item);
      for (const member of members) {
        if (typeof member === "object" && member !== null) below.push(member);
      }
      // Lists are slower to read once they are frozen.
      Object.freeze(item);
    }
    level = below;
  }
}
