import { KnowledgeError } from "@plenvaro/knowledge";
import {
  type DocumentFormat,
  documentFormatOf,
  type SheetFormat,
  sheetFormatOf,
  zipEntries,
} from "@plenvaro/knowledge/files";

export type FileKind = "pdf" | "png" | "jpg" | "gif" | "webp" | "zip";

const IMAGE_MIME = new Map<FileKind | undefined, string>([
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
]);

/** The documents that are read. A file of any other kind is named to the agent, and no more. */
const READABLE_EXT = new Set(
  "pdf docx docm pptx pptm xlsx xlsm xls csv txt md json log html htm xml yaml yml tsv".split(" "),
);
/** By the part that each kind of Office file has. */
const OFFICE_PARTS = new Map<string, SheetFormat | DocumentFormat>([
  ["xl/workbook.xml", "xlsx"],
  ["word/document.xml", "docx"],
  ["ppt/presentation.xml", "pptx"],
]);
const OFFICE_TYPE = "application/vnd.openxmlformats-officedocument";
const DOC_EXT_BY_MIME = new Map([
  ["application/pdf", "pdf"],
  [`${OFFICE_TYPE}.wordprocessingml.document`, "docx"],
  [`${OFFICE_TYPE}.presentationml.presentation`, "pptx"],
  [`${OFFICE_TYPE}.spreadsheetml.sheet`, "xlsx"],
  ["application/vnd.ms-excel", "xls"],
  ["text/csv", "csv"],
  ["text/markdown", "md"],
  ["text/plain", "txt"],
]);

export function sniffKind(bytes: Uint8Array): FileKind | undefined {
  const head = Buffer.from(bytes.subarray(0, 12)).toString("latin1");
  if (head.startsWith("%PDF")) return "pdf";
  if (head.startsWith("\x89PNG")) return "png";
  if (head.startsWith("\xff\xd8")) return "jpg";
  if (head.startsWith("GIF")) return "gif";
  // A sound file begins with "RIFF" too.
  if (head.startsWith("RIFF") && head.slice(8) === "WEBP") return "webp";
  return head.startsWith("PK") ? "zip" : undefined;
}

export function imageMimeOf(bytes: Uint8Array): string | undefined {
  return IMAGE_MIME.get(sniffKind(bytes));
}

/** The name under which a document is read. Nothing for a file that isn't read. */
export function readableDocName(name: string, mime = ""): string | undefined {
  const extension = /\.([\p{L}\d]+)$/u.exec(name)?.[1]?.toLowerCase() ?? "";
  if (READABLE_EXT.has(extension)) return name;
  if (extension.length > 0 && extension.length <= 5 && /\p{L}/u.test(extension)) return undefined;
  const byType = DOC_EXT_BY_MIME.get((mime.split(";", 1)[0] ?? "").trim().toLowerCase());
  return byType && `${name}.${byType}`;
}

/** Nothing for text, images and archives. What is inside counts for more than the name: people rename files. */
export function formatOf(name: string, bytes: Uint8Array): SheetFormat | DocumentFormat | undefined {
  const kind = sniffKind(bytes);
  if (kind === "pdf") return "pdf";
  const named = sheetFormatOf({ ref: name }) ?? documentFormatOf(name);
  if (kind !== "zip") return named === "pdf" ? undefined : named;
  return officeFormatOf(bytes) ?? (named === "docx" || named === "pptx" || named === "xlsx" ? named : undefined);
}

function officeFormatOf(bytes: Uint8Array): SheetFormat | DocumentFormat | undefined {
  try {
    const parts = zipEntries(bytes, { entryBytes: 0, totalBytes: 0 });
    return parts.map(({ path }) => OFFICE_PARTS.get(path)).find((format) => format !== undefined);
  } catch (error) {
    // Whoever reads it says what is wrong with it.
    if (error instanceof KnowledgeError) return undefined;
    throw error;
  }
}
