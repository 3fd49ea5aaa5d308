import { cutText } from "@plenvaro/contracts/text";
import { pageTextSections, type ReadOutcome } from "@plenvaro/knowledge/imports";
import { readablePage } from "@plenvaro/web-pages";
import { offThread } from "../../assembly/off-thread.ts";
import { outcomeOf } from "./read-outcome.ts";

interface FetchedPage {
  url: string;
  content: string;
  content_type: string;
}

/** A page of this size is read sooner than a thread starts. */
const SMALL_PAGE_CHARS = 128 * 1024;
const MAX_TITLE_CHARS = 120;

/** The work grows only with a page's length, but megabytes of tiny tags still take seconds without a pause. */
export async function readPage(page: FetchedPage, signal: AbortSignal): Promise<ReadOutcome> {
  if (page.content.length <= SMALL_PAGE_CHARS) return pageOutcome(page);
  return offThread(import.meta.url, pageOutcome, page, signal);
}

/** What the thread runs. It does the cutting too, so that little is copied back. */
export function pageOutcome({ url, content, content_type }: FetchedPage): ReadOutcome {
  const isMarkup = content_type === "" || content_type.includes("html");
  const { title, text } = isMarkup ? readablePage(content) : { title: "", text: content };
  const named = { ref: url, title: cutText(title || url, MAX_TITLE_CHARS), kind: "web", via: "web" };
  return outcomeOf({ ...named, sections: pageTextSections(text), unreadable: [] });
}
