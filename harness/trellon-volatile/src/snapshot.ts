/*
 * Copies arrays and plain records recursively, freezing each copy once its members are done;
 * primitives pass through as they are.
 */
import { isPlainRecord } from "./plain.ts";

/** A deep-frozen copy of plain data. Anything that could change behind the reader's back is refused. */
export function snapshot<T>(value: T): T;
export function snapshot(value: unknown): unknown {
  return freezeCopy(value, new Set());
}

function freezeCopy(value: unknown, ancestors: Set<object>): unknown {
  if (typeof value === "function") throw new TypeError("volatile config cannot contain functions");
  if (typeof value !== "object" || value === null) return value;
  if (ancestors.has(value)) throw new TypeError("volatile config cannot contain cycles");
  if (!Array.isArray(value) && !isPlainRecord(value)) {
    throw new TypeError("volatile config objects must be plain objects or arrays");
  }
  ancestors.add(value);
  // `Object.fromEntries` defines own properties, so a "__proto__" key stays data instead of
  // setting the prototype.
  const copy = Array.isArray(value)
    ? value.map((item) => freezeCopy(item, ancestors))
    : Object.fromEntries(Object.entries(value).map(([key, member]) => [key, freezeCopy(member, ancestors)]));
  // Only the current path counts: a value shared by two siblings is copied twice, not refused.
  ancestors.delete(value);
  return Object.freeze(copy);
}
