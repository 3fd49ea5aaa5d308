import { type SheetGrid, SHEET_LIMITS } from "../files/sheet-grid.ts";
import { contentHash } from "../rechecks/source-sync.ts";
import { linesOf } from "./packs/front-matter.ts";
import { slicesOf } from "./packs/ingest.ts";
import { PATH_SEPARATOR } from "./wording.ts";

/** One document as it was read. */
export interface ImportMaterial {
  /** Its URL, "upload:" and its source's id, or "chat:", the matter and the file's name. */
  ref: string;
  title: string;
  kind: string;
  /** How it was read. */
  via: string;
  sections: MaterialSection[];
  /** Short notes on what was read. */
  parts: string[];
  related: { url: string; title?: string }[];
  unreadable: Unreadable[];
}

export interface MaterialSection {
  /** The way to it, from the outside in. */
  locator: string[];
  text: string;
  images?: MaterialImage[];
}

export interface MaterialImage {
  name: string;
  bytes: Uint8Array;
  mime?: string;
}

export interface Unreadable {
  ref: string;
  reason: string;
}

export type ReadOutcome =
  | { ok: true; material: ImportMaterial }
  | { ok: false; reason: "unsupported" | "not_found" | "failed"; message: string };

export interface ChatAttachment {
  name: string;
  text?: string;
  /** Says that it was cut or partly lost on its way into the conversation. */
  unreadable?: string;
}

const BODY = "正文";
const SECTION_CHARS = 6000;

export function chatAttachmentMaterial(matter_id: string, { name, unreadable, ...file }: ChatAttachment): ReadOutcome {
  const text = file.text?.trim();
  if (!text) return { ok: false, reason: "failed", message: unreadable ?? `对话里附上的《${name}》没读出字` };
  const material: ImportMaterial = {
    ref: `chat:${matter_id}:${name}`,
    title: name,
    kind: "upload",
    via: "upload",
    sections: [{ locator: [BODY], text }],
    parts: [`对话里附上的文件，正文 ${text.length} 字`],
    related: [],
    unreadable: unreadable === undefined ? [] : [{ ref: name, reason: unreadable }],
  };
  return { ok: true, material };
}

/** For text with Markdown headings. They replace each other, and don't nest. */
export function pageTextSections(page: string): MaterialSection[] {
  const parts = [{ heading: BODY, lines: [] as string[] }];
  for (const line of linesOf(page)) {
    const heading = /^#{1,4}\s+(\S.{0,79})$/.exec(line.trim())?.[1];
    if (heading) parts.push({ heading, lines: [] });
    else parts.at(-1)?.lines.push(line);
  }
  return parts.flatMap(({ heading, lines }) => {
    const pieces = [...slicesOf(lines.join("\n").trim(), SECTION_CHARS)];
    return pieces.map((text, index) => ({
      locator: pieces.length > 1 ? [heading, `第 ${index + 1} 截`] : [heading],
      text,
    }));
  });
}

/** A Markdown table for each sheet, with its first row as the header. It stops once it is past `maxChars`. */
export function sheetSections(grids: readonly SheetGrid[], maxChars: number): MaterialSection[] {
  let room = maxChars;
  return grids.flatMap(({ name, rows }) => {
    const lines: string[] = [];
    for (const row of rows) {
      if (room < 0) break;
      const cells = row.map((cell) => cell.slice(0, maxChars).replace(/\s+/g, " ").trim().replaceAll("|", "\\|"));
      if (!cells.some(Boolean)) continue;
      const line = `| ${cells.join(" | ")} |`;
      lines.push(line);
      if (lines.length === 1) lines.push(`|${" --- |".repeat(cells.length)}`);
      room -= line.length;
    }
    return lines.length > 0 ? [{ locator: [name], text: lines.join("\n") }] : [];
  });
}

export function sheetCuts(ref: string, grids: readonly SheetGrid[]): Unreadable[] {
  const most = `一张表最多读 ${SHEET_LIMITS.rows} 行、${SHEET_LIMITS.cols} 列，一格最多 ${SHEET_LIMITS.cellChars} 字`;
  return grids.flatMap(({ name, cut }) => (cut ? [{ ref, reason: `工作表「${name}」太大，没有读全（${most}）` }] : []));
}

export function materialMarkdown({ sections }: ImportMaterial): string {
  return sections.map(({ locator, text }) => `# ${locator.join(PATH_SEPARATOR)}\n\n${text}`).join("\n\n");
}

export function materialHash(material: ImportMaterial): string {
  return contentHash(materialMarkdown(material));
}
