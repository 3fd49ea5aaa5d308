import { cutText } from "@plenvaro/contracts/cut-text";

export const MAX_PAGE_URL_LENGTH = 300;

const SCHEME = /^[a-z][a-z\d+.-]*:/i;
const WEB_SCHEME = /^https?:/i;
const SLASHES_AT_END = /(?<!\/)\/+$/;
const STORED_HOST = /^(?:(?:[a-z\d-]+\.)+[a-z\d-]+|localhost)$/i;
/** "/en", "/pt-br": most shops put the language in front of the path. */
const LOCALE_PREFIX =
  /^\/(?:ar|cs|da|de|el|en|es|fi|fr|he|hu|it|ja|ko|nb|nl|no|pl|pt|ro|ru|sv|th|tr|uk|vi|zh)(?:[-_][a-z]{2,4})?(?=\/|$)/;

/** A page's address as it is stored: host and path, without what a query could tell about the visitor. */
export function normalizePageUrl(raw: unknown): string | null {
  const written = typeof raw === "string" ? raw.trim() : "";
  const absolute = written.startsWith("//") ? `https:${written}` : written;
  if (!WEB_SCHEME.test(absolute)) return null;
  const url = URL.parse(absolute);
  const host = url?.hostname.toLowerCase().replace(/\.$/, "");
  if (!url || !host) return null;
  const path = url.pathname.replace(SLASHES_AT_END, "") || "/";
  return cutText(host + path, MAX_PAGE_URL_LENGTH);
}

/** The same for one that is in the stored form already. */
export function normalizeStoredPageUrl(raw: unknown): string | null {
  const written = typeof raw === "string" ? raw.trim() : "";
  const [host = ""] = written.split("/", 1);
  return SCHEME.test(written) || !STORED_HOST.test(host) ? null : normalizePageUrl(`https://${written}`);
}

/** The path of an address, in lower case and without its language. */
export function pathnameOf(value: unknown): string | null {
  const written = typeof value === "string" ? value.trim() : "";
  const path = SCHEME.test(written) || written.startsWith("//") ? pathOfAddress(written) : pathIn(written);
  return path === null ? null : path.toLowerCase().replace(LOCALE_PREFIX, "") || "/";
}

function pathOfAddress(written: string): string | null {
  const stored = normalizePageUrl(written);
  return stored === null ? null : stored.slice(stored.indexOf("/"));
}

function pathIn(written: string): string | null {
  return written.startsWith("/") ? (written.split(/[?#]/, 1)[0] ?? "/") : null;
}
