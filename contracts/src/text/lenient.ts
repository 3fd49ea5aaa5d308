import { isRecord } from "@quorvane-ai/kiv-util-values/guards";

// The checks are handed stored payloads and what models wrote: a value of the wrong type counts as absent.

export function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** No language stacks this many, and normalising a longer run of combining marks takes quadratic time. */
const STACKED_MARKS = /([\p{M}\p{Grapheme_Extend}]{30})[\p{M}\p{Grapheme_Extend}]+/gu;

/** The text in the form in which checks compare it (NFKC). */
export function normalizedTextOf(value: unknown): string {
  return textOf(value).replace(STACKED_MARKS, "$1").normalize("NFKC");
}

const NO_PART_OF_A_WORD = /[\p{Default_Ignorable_Code_Point}*]/gu;

/** The words as a reader takes them in: normalised, with single blanks, without invisible characters or emphasis. */
export function plainWordsOf(value: unknown): string {
  return normalizedTextOf(value).replace(NO_PART_OF_A_WORD, "").replace(/\s+/g, " ");
}

export function singleSpaced(value: unknown): string {
  return textOf(value).replace(/\s+/g, " ").trim();
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function textsOf(value: unknown): string[] {
  return listOf(value).filter((entry) => typeof entry === "string");
}

export function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

export function recordsOf(value: unknown): Record<string, unknown>[] {
  return listOf(value).filter(isRecord);
}

/** An ISO time in milliseconds. What can't be read is NaN, and so neither before nor after anything. */
export function timeOf(value: unknown): number {
  return Date.parse(textOf(value));
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

export function numberOf(value: unknown): number | undefined {
  return isFiniteNumber(value) ? value : undefined;
}
