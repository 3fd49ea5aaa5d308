import { isCount, isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";

// Compatible endpoints leave out what they have nothing to say about, so these read an absent member as an empty one.

export function objectOf(value: JsonValue | undefined): JsonObject {
  return isJsonObject(value) ? value : {};
}

export function objectsOf(value: JsonValue | undefined): JsonObject[] {
  return Array.isArray(value) ? value.filter(isJsonObject) : [];
}

export function textOf(value: JsonValue | undefined): string {
  return typeof value === "string" ? value : "";
}

export function countOf(value: JsonValue | undefined): number {
  return isCount(value) ? value : 0;
}

export function parseObject(text: string): JsonObject | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isJsonObject(value) ? value : undefined;
  } catch {
    // To every caller a text that is no JSON means the same as one that holds no object.
    return undefined;
  }
}
