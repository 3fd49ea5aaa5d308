/*
 * Edits a payload the way a person might before approving it. Every text in it goes through the
 * rules; if no rule finds anything, the fallback is added in one place, so that the edit still
 * shows. The input is never changed in place.
 */
import type { JsonValue } from "@plenvaro/contracts";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";

export interface EditRule {
  find: string;
  replace: string;
}

/** What people often correct. */
export const DEFAULT_EDIT_RULES: readonly EditRule[] = [
  { find: "亲，", replace: "您好，" },
  { find: "马上", replace: "尽快" },
  { find: "ASAP", replace: "as soon as we can" },
  { find: "Dear customer", replace: "Hello" },
  { find: "!!", replace: "!" },
];

/** What is added where there is nothing to correct. */
export const DEFAULT_EDIT_FALLBACK = "\n\n（运营已核对）";

const BODY_MEMBERS = ["body", "text", "message", "summary"];

/** A card's payload as a person hands it back. */
export function editPayload(payload: JsonValue, rules: readonly EditRule[], fallback: string): JsonValue {
  // Rules run in order, each on the result of the one before. The replacement is a function so
  // that `$&` and the like in it stay literal.
  const edited = mapTexts(payload, (text) =>
    rules.reduce((written, { find, replace }) => written.replaceAll(find, () => replace), text),
  );
  // Looks at the original texts, so a match counts even where the replacement leaves the text as
  // it was.
  const isTouched = textsIn(payload).some((text) => rules.some(({ find }) => text.includes(find)));
  if (isTouched) return edited;
  if (typeof payload === "string") return payload + fallback;
  // An array, number, boolean or null has no place for a note and goes back unchanged.
  if (!isJsonObject(payload)) return payload;
  // Only the first of these that holds a text gets the fallback: with both `text` and `summary`,
  // `summary` stays.
  for (const name of BODY_MEMBERS) {
    const text = payload[name];
    if (typeof text === "string") return { ...payload, [name]: text + fallback };
  }
  return { ...payload, ops_note: fallback.trim() };
}

/** Every text in a value, without the keys. */
export function textsIn(value: JsonValue | undefined): string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}

function mapTexts(value: JsonValue, change: (text: string) => string): JsonValue {
  if (typeof value === "string") return change(value);
  if (Array.isArray(value)) return value.map((entry) => mapTexts(entry, change));
  if (!isJsonObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, mapTexts(entry ?? null, change)]));
}
