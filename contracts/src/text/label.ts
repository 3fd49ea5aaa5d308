import { cutCharacters } from "./cut-text.ts";

/** Free text as one line of at most `most` characters, without control characters or those that turn its direction. */
export function sanitizeLabel(text: string, most: number): string {
  const line = text.replace(/[\u200b\u202a-\u202e\u2066-\u2069\ufeff]/g, "").replace(/[\s\p{Cc}]+/gu, " ");
  return cutCharacters(line.trim(), most).trimEnd();
}
