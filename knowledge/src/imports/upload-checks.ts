/*
 * Decides whether an uploaded file is taken into the knowledge base, and describes it if so. The
 * checks run from cheap to costly: size, then name and extension, then the content against the
 * extension, and last the hash over all bytes. The first one that fails throws an `UploadRejected`
 * with a sentence for the uploader. The extension and content type come from the sanitized name,
 * not from the one that was sent.
 */
import { createHash } from "node:crypto";
import { cutText } from "@plenvaro/contracts/text";
import { OLE2 } from "../files/compound-file.ts";
import { bufferOf, isPlainText } from "../files/plain-text.ts";
import { KnowledgeError } from "../knowledge-error.ts";

export interface CheckedUpload {
  filename: string;
  /** In lower case, without its dot. */
  extension: string;
  content_type: string;
  sha256: string;
  size: number;
}

/** Its message is for the uploader. */
export class UploadRejected extends KnowledgeError {
  constructor(message: string) {
    super("invalid_input", message);
  }
}

const MEGABYTE = 1024 * 1024;
/**
 * Inclusive: a file of exactly 20 MB is still taken.
 */
export const UPLOAD_MAX_BYTES = 20 * MEGABYTE;
const MAX_FILENAME_CHARS = 120;

const OFFICE_TYPE = "application/vnd.openxmlformats-officedocument";
/**
 * Also the list of what is accepted: its keys, in this order, are named to the uploader. A new
 * extension that isn't plain text needs its own case in `magicMismatch`, which otherwise expects
 * text.
 */
const CONTENT_TYPE = new Map([
  ["docx", `${OFFICE_TYPE}.wordprocessingml.document`],
  ["xlsx", `${OFFICE_TYPE}.spreadsheetml.sheet`],
  ["pptx", `${OFFICE_TYPE}.presentationml.presentation`],
  ["xls", "application/vnd.ms-excel"],
  ["pdf", "application/pdf"],
  ["csv", "text/csv"],
  ["md", "text/markdown"],
  ["txt", "text/plain"],
]);
const UPLOAD_EXTENSIONS = [...CONTENT_TYPE.keys()];

/**
 * These three formats are all zip archives and begin alike, so the folder inside has to tell them
 * apart.
 */
const OFFICE_FILES = new Map([
  ["docx", { folder: "word/", app: "Word" }],
  ["xlsx", { folder: "xl/", app: "Excel" }],
  ["pptx", { folder: "ppt/", app: "PowerPoint" }],
]);
const ZIP = Buffer.from([0x50, 0x4b, 0x03, 0x04]);
const PDF = Buffer.from("%PDF");

export function checkUpload({ filename: given, bytes }: { filename: string; bytes: Uint8Array }): CheckedUpload {
  if (bytes.length === 0) throw new UploadRejected("这是一个空文件，收不了。");
  if (bytes.length > UPLOAD_MAX_BYTES) {
    throw new UploadRejected(`这份文件超过 ${Math.floor(UPLOAD_MAX_BYTES / MEGABYTE)} MB，收不了。`);
  }
  const filename = sanitizeUploadFilename(given);
  const extension = uploadExtensionOf(filename);
  if (!CONTENT_TYPE.has(extension)) {
    const what = extension === "" ? "没有扩展名" : `.${extension}`;
    throw new UploadRejected(`知识库只收这几种文件：${UPLOAD_EXTENSIONS.join(" / ")}。这一份是 ${what}。`);
  }
  const mismatch = magicMismatch(extension, bytes);
  if (mismatch !== undefined) throw new UploadRejected(mismatch);
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  return { filename, extension, content_type: contentTypeOf(filename), sha256, size: bytes.length };
}

export function sanitizeUploadFilename(raw: string): string {
  // Both kinds of slash separate folders, whatever system the file came from: "C:\docs\plan.pdf"
  // gives "plan.pdf". Control characters and leading dots go next, so ".plan.pdf" gives the same.
  const last = raw.split(/[/\\]/).at(-1) ?? "";
  const printable = Array.from(last).filter((character) => character >= " " && character !== "\x7f");
  const name = printable.join("").replace(/^\.+/, "").trim();
  if (!/[^.\s]/.test(name)) throw new UploadRejected("这个文件没有名字，收不了。");
  const dot = name.lastIndexOf(".");
  if (dot < 1) return cutText(name, MAX_FILENAME_CHARS);
  const extension = name.slice(dot);
  // Only the part before the dot is shortened, so the extension survives: with ".pdf" the rest may
  // have 116 characters. The lower bound of 1 matters when the extension alone fills the limit.
  return cutText(name.slice(0, dot), Math.max(1, MAX_FILENAME_CHARS - extension.length)) + extension;
}

export function uploadExtensionOf(filename: string): string {
  const dot = filename.lastIndexOf(".");
  // A dot at the start is no extension, so ".pdf" has none, and neither has a name that ends in
  // its dot.
  return dot < 1 ? "" : filename.slice(dot + 1).toLowerCase();
}

export function contentTypeOf(filename: string): string {
  return CONTENT_TYPE.get(uploadExtensionOf(filename)) ?? "application/octet-stream";
}

/** Why the content doesn't fit its extension. */
function magicMismatch(extension: string, bytes: Uint8Array): string | undefined {
  // A file shorter than the signature gives a shorter slice, which is simply unequal, so tiny
  // files need no check of their own.
  const begins = (signature: Buffer) => signature.equals(bytes.subarray(0, signature.length));
  const named = `这份文件的名字是 .${extension}，但`;
  const office = OFFICE_FILES.get(extension);
  if (office) {
    if (!begins(ZIP)) return `${named}内容不是 Office 的新格式（不是一个 zip 包）。`;
    return zipHasEntryPrefix(bytes, office.folder) ? undefined : `${named}里面装的不是 ${office.app} 的内容。`;
  }
  if (extension === "xls") {
    return begins(OLE2)
      ? undefined
      : `${named}内容不是 2003 之前那种 Excel 文件。如果它其实是新格式，改名成 .xlsx 再传。`;
  }
  if (extension === "pdf") return begins(PDF) ? undefined : `${named}内容不是 PDF。`;
  // What is left here is csv, md and txt, which have no signature to look for.
  return isPlainText(bytes) ? undefined : `${named}内容不是纯文本（可能是改了名字的其他文件）。`;
}

/** Names stand in an archive as they are, so nothing has to be unpacked. */
function zipHasEntryPrefix(bytes: Uint8Array, prefix: string): boolean {
  return bufferOf(bytes).includes(prefix);
}
