import { KnowledgeError } from "../knowledge-error.ts";

export interface PdfText {
  /** A scanned page has none. */
  pages: string[];
  /** How many the document has. */
  total: number;
}

export const MOST_PAGES = 300;

const DAMAGED = "这份 PDF 打不开，可能坏了";

export async function readPdf(bytes: Uint8Array): Promise<PdfText> {
  const { extractText, getDocumentProxy } = await import("unpdf");
  // The library takes the memory of what it is given.
  const document = await getDocumentProxy(Uint8Array.from(bytes), { verbosity: 0 }).catch((error: unknown) => {
    const isLocked = error instanceof Error && error.name === "PasswordException";
    const message = isLocked ? "这份 PDF 加了密码，去掉密码再传" : DAMAGED;
    throw new KnowledgeError("invalid_input", message);
  });
  try {
    // Its pages are found and unpacked only now.
    const pages = Array.from({ length: Math.min(document.numPages, MOST_PAGES) }, (_, index) => index + 1);
    const { text } = await extractText(document, { mergePages: false, pages });
    return { pages: text.map((page) => page.trim()), total: document.numPages };
  } catch {
    throw new KnowledgeError("invalid_input", DAMAGED);
  } finally {
    await document.loadingTask.destroy();
  }
}
