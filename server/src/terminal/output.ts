import { defaultLogRedactor } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";
import { scrubOutput } from "../assembly/known-secrets.ts";

export const MAX_OUTPUT_CHARS = 10_000;

export interface CleanOutput {
  text: string;
  truncated: boolean;
}

/** What a command printed, as a model may read it. Scrubbed before it is cut: a secret's stump isn't recognised. */
export function cleanOutput(raw: string, redact = defaultLogRedactor): CleanOutput {
  const text = scrubOutput(raw, redact);
  if (text.length <= MAX_OUTPUT_CHARS) return { text, truncated: false };
  return { text: `${cutText(text, MAX_OUTPUT_CHARS)}\n…(已截断，超出 ${MAX_OUTPUT_CHARS} 字符)`, truncated: true };
}
