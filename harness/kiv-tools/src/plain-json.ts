import { hasIntrinsicConstructor } from "@quorvane-ai/kiv-util-values";

/** Whether a value is a key-to-value map, and not an instance of something or a list. */
export function isPlainJsonRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return false;
  const prototype: object | null = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype || hasIntrinsicConstructor(prototype, "Object");
}

/** Whether a value is a list without holes and without named members. */
export function isPlainJsonArray(value: unknown): value is unknown[] {
  if (!Array.isArray(value)) return false;
  const keys = Object.keys(value);
  return keys.length === value.length && keys.every((key, index) => key === String(index));
}

export type ScalarType = "string" | "number" | "integer" | "boolean" | "null";

export function scalarMatches(type: ScalarType, value: unknown): boolean {
  switch (type) {
    case "null":
      return value === null;
    case "number":
      return Number.isFinite(value) && !Object.is(value, -0);
    case "integer":
      return Number.isInteger(value) && !Object.is(value, -0);
    default:
      return typeof value === type;
  }
}
