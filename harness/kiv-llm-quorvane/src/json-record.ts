import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";

/** Whether a value that was read as JSON is an object. */
export function isRecord(value: unknown): value is JsonObject {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** The value as messages show it. */
export function jsonText(value: JsonValue | undefined): string {
  return typeof value === "string" ? value : JSON.stringify(value ?? null);
}
