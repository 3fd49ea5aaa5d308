/*
 * Flattens nested values into lines of text by recursion.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";

const TEXT_FIELDS = ["body", "text", "message", "content", "subject", "summary"];

/** What a model reads of a context item's content. */
export function plainText(value: unknown): string {
  if (typeof value === "string") return value;
  if (typeof value === "number" || typeof value === "boolean") return String(value);
  if (Array.isArray(value)) return value.map(plainText).join("\n");
  if (!isRecord(value)) return "";
  const texts = TEXT_FIELDS.map((field) => value[field]).filter((text) => typeof text === "string");
  // One string among the known fields hides all other fields: a subject "Hi" with an id 7 gives
  // "Hi", while the id alone gives "7".
  return plainText(texts.length > 0 ? texts : Object.values(value));
}
