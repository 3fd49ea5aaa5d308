/** Whether a value is a list without holes and without named members. */
export function isPlainJsonArray(value: unknown): value is unknown[] {
  if (!Array.isArray(value)) return false;
  const keys = Object.keys(value);
  // `[1, , 3]` has two keys but length 3. Comparing the names also catches a list where a named
  // member makes up for a hole.
  return keys.length === value.length && keys.every((key, index) => key === String(index));
}

export type ScalarType = "string" | "number" | "integer" | "boolean" | "null";

export function scalarMatches(type: ScalarType, value: unknown): boolean {
  switch (type) {
    case "null":
      return value === null;
    case "number":
      // NaN and the infinities have no JSON form, and -0 would be written as 0.
      return Number.isFinite(value) && !Object.is(value, -0);
    case "integer":
      return Number.isInteger(value) && !Object.is(value, -0);
    default:
      return typeof value === type;
  }
}
