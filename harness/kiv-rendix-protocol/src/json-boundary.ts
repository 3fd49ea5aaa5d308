import { isJsonValue, type JsonValue } from "@quorvane-ai/kiv-util-values";

/**
 * Whether a value may cross the remote boundary: lossless JSON made of this process's own records and lists, without
 * any of `ancestors`, the records and lists that the value is going to be put in.
 */
export function visitJsonValue(value: unknown, ancestors: ReadonlySet<object> = new Set()): value is JsonValue {
  if (!isJsonValue(value)) return false;
  const visited = new Set<object>();
  const waiting: JsonValue[] = [value];
  for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
    if (next === null || typeof next !== "object" || visited.has(next)) continue;
    if (ancestors.has(next) || !isOwnType(next)) return false;
    visited.add(next);
    for (const member of Object.values(next)) waiting.push(member);
  }
  return true;
}

export function assertJsonValue(value: unknown): asserts value is JsonValue {
  if (!visitJsonValue(value)) throw new TypeError("the value isn't lossless JSON");
}

function isOwnType(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value);
  return Array.isArray(value) ? prototype === Array.prototype : prototype === null || prototype === Object.prototype;
}
