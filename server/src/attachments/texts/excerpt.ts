/*
 * Answers a call of `read_attachment` with one part of a file's text. The text is cut into parts
 * afresh on each call, and one is picked by number, by search words or, with neither, from the
 * start. Nothing about the cut is stored, so a part number keeps its meaning only while the text
 * and the part size stay the same. A file without text or a part that doesn't exist is answered
 * with a sentence, not an exception.
 */
import type { JsonObject, JsonValue } from "@plenvaro/contracts";
import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { type FileText, shownName, unreadLine } from "./file-text.ts";

const ATTACHMENT_PART_CHARS = 6_000;
const MAX_ARGUMENT_CHARS = 200;

export function attachmentRefIn({ ref }: JsonObject): string {
  return argumentOf(ref);
}

export function noSuchAttachment(ref: string): string {
  return `没有编号为「${ref}」的附件。编号照抄占位里「编号」后面那一串。`;
}

/** The part of a file that a call of `read_attachment` asks for. */
export function attachmentExcerpt(file: FileText, input: JsonObject): string {
  if (!file.text) return unreadLine(file);
  const parts = attachmentParts(file.text);
  const query = argumentOf(input.query);
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const found = parts.flatMap((text, index) => {
    const lower = text.toLowerCase();
    // One of the words is enough for a hit, and hits count from 1, as `part` does.
    return words.some((word) => lower.includes(word)) ? index + 1 : [];
  });
  const asked = typeof input.part === "number" && Number.isFinite(input.part) ? Math.trunc(input.part) : undefined;
  // A given `part` wins, and the query then only adds the list of hits. 2.7 asks for part 2; 0
  // finds nothing and is answered with the number of parts.
  const n = asked ?? (query === "" ? 1 : found[0]);
  const name = shownName(file);
  if (n === undefined) return `附件「${name}」里没找到「${query}」。它共 ${parts.length} 段，可以用 part 逐段读。`;
  const text = parts[n - 1];
  if (text === undefined) return `附件「${name}」只有 ${parts.length} 段，没有第 ${n} 段。`;
  const hits = found.length > 0 ? `；「${query}」在第 ${found.join("、")} 段` : "";
  return `附件「${name}」第 ${n}/${parts.length} 段${hits}：\n${EXTERNAL_FENCE.fencePayload(text)}`;
}

/** Cut between lines wherever a line fits. */
export function attachmentParts(text: string, size = ATTACHMENT_PART_CHARS): string[] {
  const parts: string[] = [];
  let current = "";
  const close = (): void => {
    if (current.trim() !== "") parts.push(current.trim());
    current = "";
  };
  for (const line of text.split(/\r\n?|\n/)) {
    // The 1 is the line break. With a size of 10, 6 characters and a line of 3 stay together,
    // while a line of 4 starts a new part.
    if (current.length + line.length + 1 > size) close();
    // The check above has already closed the current part, so the pieces come after it in order.
    if (line.length > size) parts.push(...piecesOf(line, size));
    else current = current === "" ? line : `${current}\n${line}`;
  }
  close();
  // A blank text still has a part 1.
  return parts.length > 0 ? parts : [""];
}

function* piecesOf(line: string, size: number): Generator<string> {
  for (let rest = line; rest !== "";) {
    const piece = cutText(rest, size);
    yield piece;
    rest = rest.slice(piece.length);
  }
}

function argumentOf(value: JsonValue | undefined): string {
  return typeof value === "string" ? cutText(value.trim(), MAX_ARGUMENT_CHARS) : "";
}
