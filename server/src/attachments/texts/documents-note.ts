import { type FileText, shownName } from "./file-text.ts";

export interface NotedDocument extends Pick<FileText, "name" | "chars"> {
  /** Why nothing was read, or not all. */
  note?: string | undefined;
}

/** Tells the person who decides on a reply what its writer has read. */
export function documentsNoteOf(documents: readonly NotedDocument[]): string | undefined {
  const read = documents.filter(({ chars }) => chars > 0).map((one) => `「${shownName(one)}」`);
  const unread = documents
    .filter(({ chars }) => chars <= 0)
    .map((one) => `「${shownName(one)}」（${one.note ?? "读不出文字"}）`);
  const pieces = [
    ...(read.length > 0 ? [`AI 读了${read.join("")}里的文字`] : []),
    ...(unread.length > 0 ? [`${unread.join("")}AI 没读到内容，请人看一眼`] : []),
  ];
  return pieces.length > 0 ? pieces.join("；") : undefined;
}
