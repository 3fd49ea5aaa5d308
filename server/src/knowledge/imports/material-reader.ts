/*
 * Reads an uploaded file or a link into sections of text for an import. An upload's name decides
 * whether it is read as a spreadsheet, a document or plain text. A link is offered to the document
 * source first, and is fetched as a web page only if that gives nothing. Uploads and pages both
 * end in `outcomeOf`, which limits their length and refuses those without text.
 */
import { KnowledgeError } from "@plenvaro/knowledge";
import { decodeText, documentFormatOf, sheetFormatOf } from "@plenvaro/knowledge/files";
import {
  isFeishuLink,
  pageTextSections,
  type ReadOutcome,
  sheetCuts,
  sheetSections,
  uploadExtensionOf,
} from "@plenvaro/knowledge/imports";
import { fetchPage, type PageFetch } from "@plenvaro/web-pages";
import { readDocuments, readSheets } from "../../attachments/index.ts";
import { reasonOf } from "./jobs.ts";
import { MAX_MATERIAL_CHARS, outcomeOf } from "./read-outcome.ts";
import { readPage } from "./read-page.ts";

/**
 * The name alone picks the way of reading, and the bytes aren't looked at for it.
 */
export interface UploadFile {
  id: string;
  name: string;
  bytes: Uint8Array;
}

export interface ReaderOptions {
  upload(ref: string): Promise<UploadFile | undefined>;
  fetch: PageFetch;
  /** Is asked first, and gives nothing for a link that isn't its own. */
  document(url: string, signal: AbortSignal): Promise<ReadOutcome | undefined>;
}

/** What can't be read is an outcome with a sentence for the person, and no error. */
export interface MaterialReader {
  readUpload(ref: string, options: { signal: AbortSignal }): Promise<ReadOutcome>;
  readUrl(url: string, options: { signal: AbortSignal }): Promise<ReadOutcome>;
}

const TEXT_EXTENSIONS = new Set(["md", "txt"]);
/**
 * These statuses say that the page no longer exists, which is told apart from a failure that may
 * pass. A fetch that got no status counts as failed.
 */
const GONE = new Set([404, 410]);

export function createMaterialReader(options: ReaderOptions): MaterialReader {
  return {
    async readUpload(ref, { signal }) {
      const file = await options.upload(ref);
      if (!file) return { ok: false, reason: "not_found", message: `知识库里没找到这份文件：${ref}` };
      try {
        // The `await` is needed here: without it, a rejected read would get past the `catch`
        // below.
        return await readFile(file, signal);
      } catch (error) {
        // Only a `KnowledgeError` becomes a sentence for the person. Anything else, such as an
        // aborted read, goes on to the caller.
        if (!(error instanceof KnowledgeError)) throw error;
        return { ok: false, reason: "failed", message: `《${file.name}》打不开：${error.message}` };
      }
    },

    async readUrl(url, { signal }) {
      // A failure becomes an outcome too, so a document that couldn't be opened isn't fetched as a
      // page afterwards. Only `undefined` leads on.
      const document = await options.document(url, signal).catch(failedBy);
      if (document) return document;
      // Without signing in, all that could be read there is the sign-in page.
      if (isFeishuLink(url)) {
        return { ok: false, reason: "unsupported", message: "还没有连上飞书。先把它下载成 Excel 或文本，再传上来。" };
      }
      const page = await fetchPage(options.fetch, url, { signal });
      if (!page.ok)
        return { ok: false, reason: GONE.has(page.status ?? 0) ? "not_found" : "failed", message: page.reason };
      return readPage({ url, content: page.html, content_type: page.content_type }, signal).catch(failedBy);
    },
  };
}

/** One link's failure takes no other along. */
function failedBy(error: unknown): ReadOutcome {
  return { ok: false, reason: "failed", message: reasonOf(error) };
}

async function readFile({ id, name, bytes }: UploadFile, signal: AbortSignal): Promise<ReadOutcome> {
  // The ref holds the id, so two uploads of the same name stay apart. The name is only the title.
  const named = { ref: `upload:${id}`, title: name, kind: "upload", via: "upload" };
  const format = sheetFormatOf({ ref: name });
  if (format) {
    const grids = await readSheets({ format, bytes }, signal);
    return outcomeOf({
      ...named,
      sections: sheetSections(grids, MAX_MATERIAL_CHARS),
      unreadable: sheetCuts(name, grids),
    });
  }
  const document = documentFormatOf(name);
  if (document) {
    // In other formats than docx, the part's name takes the place of a section's first heading:
    // ["A", "B"] in part "P" becomes ["P", "B"], and an empty locator becomes ["P"].
    const { parts, cut } = await readDocuments({ format: document, bytes }, signal);
    // A text document has headings of its own.
    const sections = parts.flatMap((part) =>
      pageTextSections(part.text).map((section) =>
        document === "docx" ? section : { ...section, locator: [part.name, ...section.locator.slice(1)] },
      ),
    );
    // A document that was cut is still a success, with the reason listed as unreadable.
    return outcomeOf({ ...named, sections, unreadable: cut ? [{ ref: name, reason: cut }] : [] });
  }
  const extension = uploadExtensionOf(name);
  // What is neither a sheet nor a document has to be plain text by its extension, or it is refused
  // before its bytes are decoded.
  if (!TEXT_EXTENSIONS.has(extension)) {
    return {
      ok: false,
      reason: "unsupported",
      message: `.${extension} 存下了，但这里还读不了。另存成文本或表格再传。`,
    };
  }
  // A file that yields no sections, as a blank one may, comes back from `outcomeOf` as failed.
  return outcomeOf({ ...named, sections: pageTextSections(decodeText(bytes)), unreadable: [] });
}
