import { stripVTControlCharacters } from "node:util";
import { defaultLogRedactor, scrubSecrets } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";

export const MAX_OUTPUT_CHARS = 10_000;
/** As in a proxy's address, which commands get in their environment. */
const URL_LOGIN = /(?<=:\/\/)[^\s/@:]*:[^\s/@]*(?=@)/g;

export interface CleanOutput {
  text: string;
  truncated: boolean;
}

/** What a command printed, as a model may read it. Scrubbed before it is cut: a secret's stump isn't recognised. */
export function cleanOutput(raw: string, redact = defaultLogRedactor): CleanOutput {
  const text = scrubCliOutput(stripVTControlCharacters(raw), redact);
  if (text.length <= MAX_OUTPUT_CHARS) return { text, truncated: false };
  return { text: `${cutText(text, MAX_OUTPUT_CHARS)}\n…(已截断，超出 ${MAX_OUTPUT_CHARS} 字符)`, truncated: true };
}

function scrubCliOutput(text: string, redact: (text: string) => string): string {
  return scrubSecrets(redact(text.replace(URL_LOGIN, "***"))).text;
}
