/*
 * Copies a value into plain JSON data, member by member, or throws a TypeError.
 */
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";

/** A deep copy of an annotation, such as a default. Fails for what JSON can't hold. */
export function jsonValue(value: unknown, absentAsNull = false, path: readonly unknown[] = []): JsonValue {
  if (value === undefined && absentAsNull) return null;
  if (value === null || typeof value === "string" || typeof value === "boolean") return value;
  if (typeof value === "number" && Number.isFinite(value)) return value;
  if (typeof value !== "object") throw new TypeError("schema annotation is not JSON-compatible");
  // The path holds only the ancestors of a value, so an object that occurs twice side by side is
  // copied twice and isn't taken for a cycle.
  if (path.includes(value)) throw new TypeError("schema annotation contains a cycle");
  const copy = (member: unknown): JsonValue => jsonValue(member, absentAsNull, [...path, value]);
  // Array.from visits holes as well, which map would leave: with `absentAsNull`, `[1, , 2]`
  // becomes `[1, null, 2]`.
  if (Array.isArray(value)) return Array.from(value, copy);
  if (!isPlainRecord(value)) throw new TypeError("schema annotation contains a non-JSON object");
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, copy(member)]));
}
