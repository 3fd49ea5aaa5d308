import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { WebSearchResult, WebSource } from "../records.ts";

/** The records of the list at a path of members. None when the answer has another shape. */
export function recordsIn(answer: unknown, ...path: string[]): Record<string, unknown>[] {
  const list = path.reduce((value, name) => (isRecord(value) ? value[name] : undefined), answer);
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

/** Nothing for the empty text, and for what is no text. */
export function textOf(value: unknown): string | undefined {
  return typeof value === "string" && value !== "" ? value : undefined;
}

/** A source of those fields that are non-empty texts. Nothing without an address. */
export function sourceOf({ url, ...others }: { [Field in keyof WebSource]: unknown }): WebSource | undefined {
  const address = textOf(url);
  if (address === undefined) return undefined;
  const given = Object.entries(others).filter(([, value]) => textOf(value) !== undefined);
  return { url: address, ...Object.fromEntries(given) };
}

/** For a service that may give more than it was asked for. */
export function firstSources(sources: readonly WebSource[], limit = sources.length): WebSearchResult {
  return { sources: sources.slice(0, limit), truncated: sources.length > limit };
}
