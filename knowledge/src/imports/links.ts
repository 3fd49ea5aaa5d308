/*
 * Recognises links and repairs shortened ones against a list of known links. `completeLink` first
 * decides whether a link looks cut, then compares its beginning with the known ones and counts the
 * distinct documents that match. It completes a link for a single match and otherwise reports the
 * number of candidates.
 */
import { plainLinkKey } from "@plenvaro/contracts/text";

export type LinkCompletion =
  | { kind: "ok"; url: string }
  | { kind: "completed"; url: string; from: string }
  | { kind: "incomplete"; from: string; candidates: number };

/**
 * Three plain dots count at the end only, the ellipsis character and its encoded form anywhere.
 */
const ELLIPSIS = /…|%E2%80%A6|\.\.\.$/i;
const FEISHU_HOST = /(?:^|\.)(?:feishu\.cn|larksuite\.com|larkoffice\.com)$/;
const FEISHU_DOCUMENT = /^\/(?:docx|docs|wiki|sheets|base|file)\/([\w-]+)/;
const MIN_TOKEN_CHARS = 20;
const MIN_PREFIX_CHARS = 12;

export function isLink(text: string): boolean {
  return /^https?:\/\//i.test(text);
}

export function isFeishuLink(link: string): boolean {
  return FEISHU_HOST.test(URL.parse(link)?.hostname ?? "");
}

/** Chat programs and models both shorten long links. */
export function looksTruncated(url: string): boolean {
  const link = url.trim();
  // A link without a Feishu token falls back to the minimum itself, which isn't below it, so only
  // an ellipsis marks it as cut.
  return ELLIPSIS.test(link) || (feishuTokenOf(link)?.length ?? MIN_TOKEN_CHARS) < MIN_TOKEN_CHARS;
}

/** A shortened link is completed where exactly one known document begins like it. */
export function completeLink(url: string, known: readonly string[]): LinkCompletion {
  const from = url.trim();
  const isKnown = () => known.some((link) => documentOf(link) === documentOf(from));
  // A short token without an ellipsis is accepted if that very document is known.
  if (!looksTruncated(from) || (!ELLIPSIS.test(from) && isKnown())) return { kind: "ok", url: from };
  const prefix = prefixForm(from);
  const longer = known.filter((link) => {
    const form = prefixForm(link);
    // Short prefixes match nothing, since they would fit too many links. Known links that look cut
    // themselves can't serve as completions.
    return prefix.length >= MIN_PREFIX_CHARS && !looksTruncated(link) && form !== prefix && form.startsWith(prefix);
  });
  // Grouping by document lets several links to one document count as a single candidate; the first
  // in the order of `known` is returned.
  const documents = [...Map.groupBy(longer, documentOf).values()];
  const only = documents.length === 1 ? documents[0]?.[0] : undefined;
  return only ? { kind: "completed", url: only, from } : { kind: "incomplete", from, candidates: documents.length };
}

function feishuTokenOf(link: string): string | undefined {
  return isFeishuLink(link) ? FEISHU_DOCUMENT.exec(URL.parse(link)?.pathname ?? "")?.[1] : undefined;
}

function documentOf(link: string): string {
  return feishuTokenOf(link) ?? plainLinkKey(link);
}

function prefixForm(link: string): string {
  const [start = ""] = link.split(ELLIPSIS);
  return start.replace(/^https?:\/\/(?:www\.)?/i, "");
}
