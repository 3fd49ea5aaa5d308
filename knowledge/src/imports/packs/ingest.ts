/*
 * Cuts a document into chunks of limited size, each led by the headings it stands under. Markdown
 * is split into sections at its headings, each body is packed paragraph by paragraph, and the
 * pieces are then numbered across the document. Other formats pass through the caller's parser
 * first and take the same path.
 */
import { createHash } from "node:crypto";
import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { KnowledgeSource } from "../../intake/source-rows.ts";
import { KnowledgeError } from "../../knowledge-error.ts";
import { linesOf } from "./front-matter.ts";
import { headingOf } from "./markdown-sections.ts";

export interface KnowledgeChunk {
  /** The same for the same text of the same source. */
  id: string;
  source_id: string;
  source_ref: string;
  /** Outermost first. */
  heading_path: string[];
  /**
   * Runs from 0 across all sections and goes into the id, so the same text at another position
   * gets another id.
   */
  index: number;
  text: string;
  /** For a prompt. */
  fenced: string;
  chars: number;
}

export interface ChunkOptions {
  maxChars?: number;
}

export type ChunkedSource = Pick<KnowledgeSource, "id" | "ref">;
export type DocumentInput = { name: string; bytes: Uint8Array };
export type DocumentParser = (input: DocumentInput) => Promise<{ markdown: string }>;

const MAX_CHUNK_CHARS = 2000;
const BREAK = "\n\n";

export function ingestMarkdown(markdown: string, source: ChunkedSource, options: ChunkOptions = {}): KnowledgeChunk[] {
  const { maxChars = MAX_CHUNK_CHARS } = options;
  if (!source.id) throw new KnowledgeError("invalid_input", "KnowledgeSource 需要 id");
  // Written as a negation so that NaN is refused as well.
  if (!(maxChars >= 1)) throw new KnowledgeError("invalid_input", "maxChars 必须为正");
  // Cleaned before it is measured, since cleaning may lengthen it.
  const clean = (text: string) => EXTERNAL_FENCE.sanitizeText(text, Number.MAX_SAFE_INTEGER);
  return splitSections(markdown)
    .flatMap(({ path, lines }) => {
      const heading_path = path.filter(Boolean);
      // The headings get half of a chunk at most, and the body is cut to the rest.
      const headings = cutText(clean(heading_path.join(" > ")), Math.max(0, Math.floor(maxChars / 2) - BREAK.length));
      const lead = headings && headings + BREAK;
      // A section without a body yields no pieces and so no chunk, though its heading still
      // appears in the paths of those below it.
      const pieces = splitBody(clean(lines.join("\n")), maxChars - lead.length);
      return pieces.map((piece) => ({ heading_path, text: lead + piece }));
    })
    .map(({ heading_path, text }, index) => ({
      id: `chunk_${createHash("sha256").update([source.id, index, text].join("\0")).digest("hex").slice(0, 16)}`,
      source_id: source.id,
      source_ref: source.ref,
      heading_path,
      index,
      text,
      fenced: EXTERNAL_FENCE.fencePayload(text, maxChars),
      chars: text.length,
    }));
}

export async function ingestDocument(
  input: DocumentInput,
  source: ChunkedSource,
  parser: DocumentParser | undefined,
  options?: ChunkOptions,
): Promise<KnowledgeChunk[]> {
  if (!parser) throw new KnowledgeError("invalid_input", "未配置文档解析器（createKnowledge({ parser })）");
  return ingestMarkdown((await parser(input)).markdown, source, options);
}

function splitSections(markdown: string): { path: string[]; lines: string[] }[] {
  let section = { path: [] as string[], lines: [] as string[] };
  const sections = [section];
  for (const line of linesOf(markdown)) {
    const heading = headingOf(line);
    if (!heading) section.lines.push(line);
    else {
      // Skipped levels are filled with "" to keep each title at its own depth. After "# A" and
      // "### B" the path is A, "", B, and a following "## C" gives A, C.
      const above = Array.from({ length: heading.level - 1 }, (_, depth) => section.path[depth] ?? "");
      section = { path: [...above, heading.title], lines: [] };
      sections.push(section);
    }
  }
  return sections;
}

function splitBody(body: string, cap: number): string[] {
  const pieces: string[] = [];
  let open = "";
  for (const paragraph of body.split(/\n{2,}/).flatMap((part) => part.trim() || [])) {
    // With a cap of 10, paragraphs of 4 and 4 share a piece (4 + 2 + 4), and one of 3 starts the
    // next. An empty `open` may be pushed here; the final filter drops it.
    if (open.length + BREAK.length + paragraph.length > cap) {
      pieces.push(open);
      open = "";
    }
    // A paragraph over the cap has already flushed `open` above, so its slices keep their place in
    // the text.
    if (paragraph.length <= cap) open = open === "" ? paragraph : open + BREAK + paragraph;
    else for (const slice of slicesOf(paragraph, cap)) pieces.push(slice);
  }
  return [...pieces, open].filter(Boolean);
}

/** None ends in half a character. */
export function* slicesOf(text: string, size: number): Generator<string> {
  for (let at = 0; at < text.length;) {
    // One character more than `size` is passed, so `cutText` can see that text follows. If it
    // returns nothing, two code units are taken, since an empty slice would never advance the
    // loop.
    const slice = cutText(text.slice(at, at + size + 1), size) || text.slice(at, at + 2);
    at += slice.length;
    yield slice;
  }
}
