/*
 * Cuts a material into texts that are small enough for one model call. Sections are packed in
 * order until the next one would pass the limit, and a section that is too long alone is cut
 * between lines. splitBatch halves a batch again. Each piece opens with a location heading, so
 * that a fact can still be traced to its section.
 */
import type { ImportMaterial, MaterialSection } from "../material.ts";
import { PATH_SEPARATOR } from "../wording.ts";

/** What a model is shown in one call. */
export interface ExtractionBatch {
  material: ImportMaterial;
  text: string;
}

export const EXTRACT_BATCH_CHARS = 6500;

const HEADING = "### 位置：";
const CONTINUED = "（接上一截）";
const MIN_SPLIT_CHARS = 1500;

export function extractBatches(material: ImportMaterial, max = EXTRACT_BATCH_CHARS): ExtractionBatch[] {
  const texts: string[] = [];
  let open = "";
  for (const section of material.sections) {
    const block = `${headingOf(section)}\n${section.text}\n\n`;
    // Flushing first keeps the order, as an oversized section finds open empty. A blank text
    // pushed here is dropped at the end.
    if (open.length + block.length > max) {
      texts.push(open);
      open = "";
    }
    if (block.length > max) texts.push(...cutByLines(section, max));
    else open += block;
  }
  return [...texts, open].flatMap((text) => (text.trim() === "" ? [] : [{ material, text: text.trim() }]));
}

/** In two halves, for another try. A heading near the middle is the best place. */
export function splitBatch({ material, text }: ExtractionBatch): [ExtractionBatch, ExtractionBatch] | undefined {
  if (text.length < MIN_SPLIT_CHARS) return undefined;
  const distance = (offset: number) => Math.abs(offset - text.length / 2);
  const starts = [...text.matchAll(/\n/g)].map(({ index }) => index + 1).sort((a, b) => distance(a) - distance(b));
  // In 4000 characters, a heading counts if it starts between 1000 and 3000; otherwise the line
  // start nearest the middle is taken.
  const at = starts.find((start) => text.startsWith(HEADING, start) && distance(start) < text.length / 4) ?? starts[0];
  if (at === undefined) return undefined;
  const [first, rest] = [text.slice(0, at).trim(), text.slice(at).trim()];
  if (first === "" || rest === "") return undefined;
  const heading = first.split("\n").findLast((line) => line.startsWith(HEADING));
  const second = rest.startsWith(HEADING) || heading === undefined ? rest : `${heading}${CONTINUED}\n${rest}`;
  return [
    { material, text: first },
    { material, text: second },
  ];
}

/**
 * Later pieces repeat the heading and, for a table, its two header lines, without which the cells
 * would lose their meaning. A single line longer than max stays whole, so a piece can exceed the
 * limit.
 */
function cutByLines(section: MaterialSection, max: number): string[] {
  const lines = section.text.split("\n");
  const header = tableHeaderOf(lines);
  const lead = [headingOf(section), ...(header.length > 0 ? ["（表头，接上一截）", ...header] : [])].join("\n");
  const pieces: string[] = [];
  let piece = headingOf(section);
  for (const [index, line] of lines.entries()) {
    if (index > 0 && piece.length + 1 + line.length > max) {
      pieces.push(piece);
      piece = lead;
    }
    piece += `\n${line}`;
  }
  return [...pieces, piece];
}

function tableHeaderOf([names = "", rule = ""]: readonly string[]): string[] {
  return names.startsWith("|") && /^\|[ :|-]+$/.test(rule) ? [names, rule] : [];
}

function headingOf({ locator }: MaterialSection): string {
  return HEADING + locator.join(PATH_SEPARATOR);
}
