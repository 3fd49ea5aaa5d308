export const AUTO_MEMORY_MIN_CHARS = 4;
export const AUTO_MEMORY_MAX_CHARS = 200;
/** From this Jaccard similarity on, a candidate and a rule's sentence say the same. */
export const AUTO_MEMORY_SIMILAR = 0.6;
/** From this one on, a text adds nothing to a memory. */
export const AUTO_MEMORY_SAME = 0.8;

const LEADING_MARKS = /^[\s\-*•·:：,，、;；]+/;
const TRAILING_MARK = /[\s。.!！,，、;；:：]/;

export function oneLine(text: string): string {
  return text.replaceAll(/\s+/g, " ").trim();
}

/** On one line, without a bullet before it or a full stop after it. */
export function cleanText(text: string): string {
  const line = oneLine(text).replace(LEADING_MARKS, "");
  let end = line.length;
  while (end > 0 && TRAILING_MARK.test(line.charAt(end - 1))) end -= 1;
  return line.slice(0, end);
}

/** For comparing: letters and digits only, and the point that tells 1.5 from 15. */
export function normalizeMemoryText(text: string): string {
  return text
    .normalize("NFKC")
    .toLowerCase()
    .replaceAll(/(?<!\d)\.|\.(?!\d)|[^\p{L}\p{N}.]/gu, "");
}

export function characterCount(text: string): number {
  return Array.from(text).length;
}
