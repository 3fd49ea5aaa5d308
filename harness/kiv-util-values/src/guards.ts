import type { JsonObject } from "./json-value.ts";

/** Any object but a list. Instances of classes count too. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** `isRecord` for what was read as JSON, whose members can only be JSON values. */
export function isJsonObject(value: unknown): value is JsonObject {
  return isRecord(value);
}

/** A whole number from 0 up that survives being stored as JSON, which negative zero doesn't. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0 && !Object.is(value, -0);
}

export function isPromiseLike(value: unknown): value is PromiseLike<unknown> {
  return typeof value === "object" && value !== null && "then" in value && typeof value.then === "function";
}
