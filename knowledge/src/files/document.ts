import { readDocx } from "./docx.ts";
import { MOST_PAGES, readPdf } from "./pdf.ts";
import { readPptx } from "./pptx.ts";

const FORMATS = ["pdf", "docx", "pptx"] as const;
export type DocumentFormat = (typeof FORMATS)[number];

export interface DocumentText {
  /** A page or a slide each, or the whole of a text document. Those without a word are left out. */
  parts: { name: string; text: string }[];
  /** What was not read of it, in words for a person. */
  cut?: string;
}

export function documentFormatOf(filename: string): DocumentFormat | undefined {
  const name = filename.toLowerCase();
  return FORMATS.find((format) => name.endsWith(`.${format}`));
}

/** Rejects with a `KnowledgeError` for a damaged file. */
export async function readDocument(format: DocumentFormat, bytes: Uint8Array): Promise<DocumentText> {
  if (format === "docx") return { parts: written([await readDocx(bytes)], () => "正文") };
  if (format === "pptx") return { parts: written(readPptx(bytes), (n) => `第 ${n} 张`) };
  const { pages, total } = await readPdf(bytes);
  const parts = written(pages, (n) => `第 ${n} 页`);
  return total > pages.length ? { parts, cut: `共 ${total} 页，只读了前 ${MOST_PAGES} 页` } : { parts };
}

function written(texts: readonly string[], nameOf: (n: number) => string): DocumentText["parts"] {
  return texts.flatMap((text, index) => (text === "" ? [] : { name: nameOf(index + 1), text }));
}
