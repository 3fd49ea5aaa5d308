/*
 * Turns one uploaded file into sections of text, with a reason for what could not be read. The
 * content is tested for an image first, then for a document or workbook, a ZIP archive and plain
 * text; files from an archive go back through the same entry point. For a conversation a PDF
 * without text is read twice: the first pass finds that it is a scan, the second draws its pages
 * and shows them to the vision model.
 */
import { KnowledgeError } from "@plenvaro/knowledge";
import { decodeText, type DocumentFormat, isPlainText, type SheetFormat } from "@plenvaro/knowledge/files";
import { cutText } from "@plenvaro/contracts/text";
import { fileText, type FileText, shownName } from "../texts/file-text.ts";
import { readArchive } from "./read-archive.ts";
import { readDocuments } from "./read-documents.ts";
import { readSheetText } from "./read-sheets.ts";
import { formatOf, imageMimeOf, sniffKind } from "./file-kinds.ts";
import { type ImageBudget, MAX_VISION_IMAGES, seeImage, type VisionPort } from "./vision.ts";

/** Draws the pages of a PDF. A long page gives several pictures. */
export type PdfRenderer = (
  bytes: Uint8Array,
  options: { maxPages: number },
) => Promise<{ shots: { bytes: Uint8Array }[] }>;

export interface ReadingDeps {
  vision?: VisionPort | undefined;
  renderPdf?: PdfRenderer | undefined;
  /**
   * `seeImage` counts this object down in place, so nested reads must get the same object. A copy
   * for each file of an archive would give each a full allowance.
   */
  budget: ImageBudget;
  signal: AbortSignal;
}

/**
 * A reason in `unreadable` can stand beside sections when only part was read, so look at
 * `sections` to learn whether there is text.
 */
export interface AttachmentReading {
  /** `locator` is the way to it, from the file's own name inwards. */
  sections: { locator: string[]; text: string }[];
  /** What couldn't be read, or all of it. */
  unreadable?: string;
  /** Files of this kind are not read at all. */
  skipped?: string;
  /** What was read, in a few words. */
  part?: string;
  /** A PDF that has no text, but pages to look at. */
  isScan?: true;
}

/**
 * Both the page limit for the renderer and the image budget of a scan. Since a page can give
 * several pictures, the budget may run out first: 5 pages with 2 pictures each make 10, and the
 * last 2 are not looked at.
 */
export const MAX_SCANNED_PAGES = 8;
/** Of one file's text. The rest would be paid for at every question about it. */
export const MAX_FILE_CHARS = 200_000;

/** It rejects only for what is no fault of the file. */
export async function readAttachment(name: string, bytes: Uint8Array, deps: ReadingDeps): Promise<AttachmentReading> {
  try {
    // The await keeps a rejection inside this try. Returning the bare promise would bypass the
    // catch below.
    return await readByKind(name, bytes, deps);
  } catch (error) {
    if (error instanceof KnowledgeError) return { sections: [], unreadable: error.message };
    throw error;
  }
}

/** The same as one text, for a conversation. */
export async function readFileText(
  name: string,
  bytes: Uint8Array,
  deps: Omit<ReadingDeps, "budget">,
): Promise<FileText> {
  const shown = shownName({ name });
  if (bytes.length === 0) return { name: shown, chars: 0, unreadable: "文件是空的" };
  const budget = { images: MAX_VISION_IMAGES };
  // Without the renderer a scan comes back at once with `isScan` set, before any image is spent.
  // The pass below then gets the caller's `deps`, renderer included.
  const reading = await readAttachment(name, bytes, { ...deps, renderPdf: undefined, budget });
  if (reading.isScan) {
    const { text, note } = await readScannedPdf(name, bytes, deps);
    return fileText(shown, text, MAX_FILE_CHARS, note);
  }
  const { sections, unreadable = reading.skipped } = reading;
  // The first part of a locator is the file's own name, which the result already carries. Text
  // from b.txt inside a.zip has the locator [a.zip, b.txt] and gets the heading "b.txt"; b.txt
  // uploaded alone gets none.
  const text = sections.map((section) => [...section.locator.slice(1), section.text].join("\n")).join("\n\n");
  return fileText(shown, text.trim(), MAX_FILE_CHARS, unreadable);
}

export async function readScannedPdf(
  name: string,
  bytes: Uint8Array,
  deps: Omit<ReadingDeps, "budget">,
): Promise<{ text: string; note: string }> {
  try {
    const reading = await readAttachment(name, bytes, { ...deps, budget: { images: MAX_SCANNED_PAGES } });
    const text = reading.sections
      .map((section) => section.text)
      .join("\n")
      .trim();
    const why = reading.unreadable ? `（${reading.unreadable}）` : "";
    if (text === "") return { text, note: `扫描件，看图也没读出字${why}` };
    const pages = Math.min(reading.sections.length, MAX_SCANNED_PAGES);
    return { text, note: `扫描件，AI 看图读了前 ${pages} 页（每份最多 ${MAX_SCANNED_PAGES} 页）` };
  } catch {
    // A cancelled read must reject. Without this check it would pass for a scan that could not be
    // read.
    deps.signal.throwIfAborted();
    return { text: "", note: "扫描件，看图没读成" };
  }
}

async function readByKind(name: string, bytes: Uint8Array, deps: ReadingDeps): Promise<AttachmentReading> {
  if (imageMimeOf(bytes)) {
    const seen = await seeImage(bytes, deps, name);
    return "why" in seen
      ? { sections: [], unreadable: seen.why }
      : { sections: [{ locator: [name], text: seen.text }] };
  }
  const format = formatOf(name, bytes);
  if (format === "pdf" || format === "docx" || format === "pptx") return readDocument(name, bytes, format, deps);
  if (format) return readWorkbook(name, bytes, format, deps);
  // A ZIP that its parts or its name mark as an Office file has been taken above, so this is an
  // ordinary archive.
  if (sniffKind(bytes) === "zip") return readFilesOf(name, bytes, deps);
  // Undefined means that the bytes are not text, and the file counts as skipped. A file of mere
  // blanks gives "" and ends with no sections and no reason.
  const text = textOfFile(bytes)?.trim();
  if (text === undefined) return { sections: [], skipped: "这种文件这里读不了" };
  return text === "" ? { sections: [] } : { sections: [{ locator: [name], text }] };
}

async function readWorkbook(
  name: string,
  bytes: Uint8Array,
  format: SheetFormat,
  { signal }: ReadingDeps,
): Promise<AttachmentReading> {
  // The limit goes along so that the text is cut before it leaves the reader thread.
  const { text, rows, isCut } = await readSheetText({ format, bytes, most: MAX_FILE_CHARS }, signal);
  if (text === "") return { sections: [], unreadable: "表里没有内容" };
  return {
    sections: [{ locator: [name], text }],
    part: `表格 ${rows} 行`,
    ...(isCut && { unreadable: `表太大，只读了前 ${rows} 行` }),
  };
}

async function readDocument(
  name: string,
  bytes: Uint8Array,
  format: DocumentFormat,
  deps: ReadingDeps,
): Promise<AttachmentReading> {
  const { parts, cut } = await readDocuments({ format, bytes }, deps.signal);
  // Only a PDF goes on to its pages. A Word file or slides without text end with no sections.
  if (parts.length === 0 && format === "pdf") return seePages(name, bytes, deps);
  // A single part needs no name of its own, so its locator stays [name]; with two or more, the
  // part's name follows.
  const isPaged = parts.length > 1;
  const sections = parts.map((part) => ({ locator: isPaged ? [name, part.name] : [name], text: part.text }));
  return { sections, part: `${parts.length} 段文字`, ...(cut && { unreadable: cut }) };
}

/** For a PDF without a text layer. */
async function seePages(name: string, bytes: Uint8Array, deps: ReadingDeps): Promise<AttachmentReading> {
  if (!deps.renderPdf) return { sections: [], unreadable: "这里还不能把它的页面画成图", isScan: true };
  const { shots } = await deps.renderPdf(bytes, { maxPages: MAX_SCANNED_PAGES });
  const sections: AttachmentReading["sections"] = [];
  // A set, so that eight pictures failing for the same reason name it once.
  const failures = new Set<string>();
  for (const [index, shot] of shots.entries()) {
    const seen = await seeImage(shot.bytes, deps);
    if ("why" in seen) failures.add(seen.why);
    else sections.push({ locator: [name, `第 ${index + 1} 页`], text: seen.text });
  }
  return {
    sections,
    part: `看图读了 ${sections.length} 页`,
    ...(failures.size > 0 && { unreadable: [...failures].join("；") }),
  };
}

/** Archives inside an archive stay closed. */
async function readFilesOf(name: string, bytes: Uint8Array, deps: ReadingDeps): Promise<AttachmentReading> {
  const { files, left } = await readArchive(bytes, deps.signal);
  const sections: AttachmentReading["sections"] = [];
  const unread = [...left];
  for (const file of files) {
    // Office files begin like a ZIP too, so the format has to decide: b.docx is read, while b.zip
    // gives no sections and is listed as unread.
    const isArchive = sniffKind(file.bytes) === "zip" && formatOf(file.path, file.bytes) === undefined;
    // Going through `readAttachment` turns a damaged file's `KnowledgeError` into its own reason,
    // and the rest of the archive is still read. The shared budget covers them all: with 8 images
    // left, a ninth picture stays unread.
    const reading = isArchive ? { sections: [] } : await readAttachment(file.path, file.bytes, deps);
    if (reading.sections.length === 0) unread.push(file.path);
    sections.push(...reading.sections.map(({ locator, text }) => ({ locator: [name, ...locator], text })));
  }
  const missing = cutText(unread.map((path) => shownName({ name: path })).join("、"), 200);
  return {
    sections,
    part: `压缩包里 ${files.length} 份文件`,
    ...(missing && { unreadable: `包里没读到：${missing}` }),
  };
}

/** Spreadsheet programs write their text files as UTF-16, or as GB18030 on a Chinese system. */
function textOfFile(bytes: Uint8Array): string | undefined {
  // FF FE is the byte order mark of little-endian UTF-16, and the decoder drops it from the text.
  // It is tested first because plain letters in UTF-16 carry zero bytes, "A" being 41 00, which
  // look like binary data.
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  return isPlainText(bytes) ? decodeText(bytes) : undefined;
}
