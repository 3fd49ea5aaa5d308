import type { JsonValue } from "@quorvane-ai/kiv-util-values";

/** The value as messages show it. */
export function jsonText(value: JsonValue | undefined): string {
  return typeof value === "string" ? value : JSON.stringify(value ?? null);
}
