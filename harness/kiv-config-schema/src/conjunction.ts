import type { JsonSchema } from "./json-schema.ts";

/**
 * The schema that accepts what both accept. It does without "allOf", below which nobody would look for the places where
 * an expression may stand.
 */
export function both(one: JsonSchema, other: JsonSchema): JsonSchema {
  if (typeof one === "boolean") return one && other;
  if (typeof other === "boolean") return other && one;
  if (one.anyOf === undefined) return { ...one, anyOf: [other] };
  if (other.anyOf === undefined) return { ...other, anyOf: [one] };
  return { ...one, anyOf: one.anyOf.map((choice) => both(choice, other)) };
}
