import type { JsonObject } from "@plenvaro/contracts";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";

// Compatible endpoints leave out, null or mistype any member. These read what is there and take the rest as empty.

export function objectOf(value: unknown): JsonObject {
  return isJsonObject(value) ? value : {};
}

export function objectsOf(value: unknown): JsonObject[] {
  return Array.isArray(value) ? value.filter(isJsonObject) : [];
}

export function stringOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

export function numberOf(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}

export function tokensOf(value: unknown): number {
  return Math.max(0, numberOf(value) ?? 0);
}
