/*
 * Splits Markdown into titled sections at a single heading level. `findHeadings` collects the
 * headings, `resolveSplitLevel` picks the level from them, and the text between two headings of
 * that level becomes a body. Deeper headings stay inside the bodies.
 */
import { linesOf } from "./front-matter.ts";

export interface MarkdownSection {
  title: string;
  body: string;
}

export interface HeadingHit {
  level: number;
  title: string;
  /** From 0. */
  line: number;
}

const HEADING = /^(#{1,6})\s+(\S.*)$/s;
const CODE_FENCE = /^ {0,3}(```|~~~)/;

export function headingOf(line: string): Omit<HeadingHit, "line"> | undefined {
  const [, marks, title] = HEADING.exec(line) ?? [];
  return marks && title ? { level: marks.length, title: title.trim() } : undefined;
}

/** Those outside of code fences. */
export function findHeadings(lines: readonly string[]): HeadingHit[] {
  let open: string | undefined;
  return lines.flatMap((text, line) => {
    const fence = CODE_FENCE.exec(text)?.[1];
    // A fence is closed only by its own kind, so "~~~" within "```" is content. An unclosed fence
    // hides all headings after it.
    if (fence) open = open === fence ? undefined : (open ?? fence);
    const heading = open === undefined && headingOf(text);
    return heading ? [{ ...heading, line }] : [];
  });
}

/** The outermost level, unless that is only the document's title. */
export function resolveSplitLevel(headings: readonly HeadingHit[]): number | undefined {
  const [outermost, next] = [...new Set(headings.map(({ level }) => level))].sort((a, b) => a - b);
  // True if the outermost level occurs once, as the very first heading. Levels 1, 2, 2 split at 2,
  // but 1, 2, 1 split at 1.
  const isLoneTitle = headings.findLastIndex(({ level }) => level === outermost) === 0;
  return isLoneTitle ? (next ?? outermost) : outermost;
}

export function splitMarkdownSections(markdown: string, fallbackTitle: string): MarkdownSection[] {
  const lines = linesOf(markdown);
  const headings = findHeadings(lines);
  // Without headings, 0 matches no level, and the whole text becomes one section under the
  // fallback title.
  const splitLevel = resolveSplitLevel(headings) ?? 0;
  const boundaries = headings.filter(({ level }) => level === splitLevel);
  const between = (from: number, to?: number) => lines.slice(from, to).join("\n").trim();

  const documentTitle = headings.find(({ level }) => level < splitLevel);
  // The document's title line itself is left out; only text below it counts as preamble.
  const preamble = between(documentTitle ? documentTitle.line + 1 : 0, boundaries[0]?.line);
  return [
    ...(preamble === "" ? [] : [{ title: fallbackTitle, body: preamble }]),
    ...boundaries.map(({ title, line }, index) => ({ title, body: between(line + 1, boundaries[index + 1]?.line) })),
  ];
}
