import { linesOf } from "./body-text.ts";

export interface RawSection {
  /** Empty for the text before the first heading. */
  heading: string;
  body: string;
}

export interface SkillSection extends RawSection {
  /** It outlasts edits of the document, so that layers, overlays and lessons can point at the section. */
  id: string;
  /** Such as "authored" or "learned". */
  origin?: string;
  learned_from?: unknown;
}

const CODE_FENCE = /^\s*(?:(`)``|(~)~~)/;
const SECTION_HEADING = /^##\s(.*)$/s;
const ANY_HEADING = /^#{1,6}(?=\s|$)/;

/** Only headings of the second level start a section. Deeper ones are part of its body. */
export function splitSections(body: string): RawSection[] {
  let current = { heading: "", lines: [] as string[] };
  const sections = [current];
  for (const { line, isCode } of markedLines(body)) {
    const heading = isCode ? undefined : SECTION_HEADING.exec(line)?.[1]?.trim();
    if (heading) sections.push((current = { heading, lines: [] }));
    else current.lines.push(line);
  }
  return sections
    .map(({ heading, lines }) => ({ heading, body: withoutBlankEnds(lines) }))
    .filter((section) => section.heading !== "" || section.body !== "");
}

export function renderSections(sections: readonly RawSection[]): string {
  const blocks = sections.flatMap(({ heading, body }) => [heading && `## ${heading}`, body.trimEnd()]);
  return blocks.filter((block) => block !== "").join("\n\n");
}

/** Two levels deeper, so that none of them starts a section. */
export function demoteHeadings(markdown: string): string {
  const demote = (marks: string): string => "#".repeat(Math.min(marks.length + 2, 6));
  const lines = markedLines(markdown).map(({ line, isCode }) => (isCode ? line : line.replace(ANY_HEADING, demote)));
  return lines.join("\n");
}

function markedLines(markdown: string): { line: string; isCode: boolean }[] {
  let open: string | undefined;
  return linesOf(markdown).map((line) => {
    const [, backtick, tilde] = CODE_FENCE.exec(line) ?? [];
    const marker = backtick ?? tilde;
    const isCode = open !== undefined || marker !== undefined;
    if (open === undefined) open = marker;
    else if (marker === open) open = undefined;
    return { line, isCode };
  });
}

function withoutBlankEnds(lines: readonly string[]): string {
  const first = lines.findIndex((line) => line.trim() !== "");
  return first < 0 ? "" : lines.slice(first).join("\n").trimEnd();
}
