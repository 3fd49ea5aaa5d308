import { recordOf, recordsOf, textOf, textsOf } from "../lenient.ts";

/** What an import of knowledge was asked to read, and what came of it. */
export interface KnowledgeBatchReading {
  sources: readonly { ref: string; title?: string | undefined }[];
  requested_urls?: readonly string[] | undefined;
  requested_attachments?: readonly string[] | undefined;
  unreadable: readonly { ref: string }[];
}

const LINK = /^https?:\/\//i;
const TRACKING_PARAMETER = /^(?:utm_|fbclid$|gclid$)/i;

/** One key for the spellings of a link: without scheme, "www.", closing slash, tracking parameters and fragment. */
export function plainLinkKey(link: string): string {
  const written = textOf(link).trim();
  const url = LINK.test(written) ? URL.parse(written) : null;
  if (!url) return written;
  const query = new URLSearchParams([...url.searchParams].filter(([name]) => !TRACKING_PARAMETER.test(name)));
  const page = url.host.replace(/^www\./, "") + url.pathname.replace(/\/$/, "");
  return query.size > 0 ? `${page}?${query.toString()}` : page;
}

/** The links and files that were asked for and not read, each once. */
export function knowledgeBatchUnread(
  batch: KnowledgeBatchReading,
  keyOf: (link: string) => string = plainLinkKey,
): { urls: string[]; attachments: string[] } {
  const sources = recordsOf(recordOf(batch).sources).map(({ ref, title }) => ({ ref: textOf(ref), title }));
  const readKeys = new Set(sources.map(({ ref }) => keyOf(ref)));
  const readNames = new Set(sources.flatMap(({ ref, title }) => [ref, ref.replace(/^upload:/, ""), title]));
  const unread = { urls: [] as string[], attachments: [] as string[] };
  const seen = new Set<string>();
  for (const ref of askedRefs(recordOf(batch))) {
    const isLink = LINK.test(ref);
    const key = isLink ? keyOf(ref) : `file:${ref}`;
    if (seen.has(key)) continue;
    seen.add(key);
    if (isLink && !readKeys.has(key)) unread.urls.push(ref);
    if (!isLink && !readNames.has(ref)) unread.attachments.push(ref);
  }
  return unread;
}

function askedRefs({ requested_urls, requested_attachments, unreadable }: Record<string, unknown>): string[] {
  if (Array.isArray(requested_urls) || Array.isArray(requested_attachments)) {
    return [...textsOf(requested_urls), ...textsOf(requested_attachments)];
  }
  return textsOf(recordsOf(unreadable).map(({ ref }) => ref)).filter((ref) => LINK.test(ref));
}
