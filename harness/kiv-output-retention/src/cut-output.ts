import { headOfText } from "./text-ends.ts";

/** The first `maxChars` characters of a tool's output, with a line that says how much is missing and how to get it. */
export function cutOutput(text: string, maxChars: number, advice: string): string {
  if (text.length <= maxChars) return text;
  const head = headOfText(text, maxChars);
  return `${head}\n[output truncated: ${text.length - head.length} more characters; ${advice}]`;
}
