import type { WebSource } from "@quorvane-ai/kiv-web";
import { sourceOf } from "@quorvane-ai/kiv-web/wire";
import { defineBackend, httpExchange } from "./backend.ts";

const LINK_TAG = /<a\s[^<>]*>/gi;
/** The page is written by a program that escapes no more than these. */
const NAMED_CHARACTERS = new Map(Object.entries({ amp: "&", lt: "<", gt: ">", quot: '"', apos: "'", nbsp: " " }));

export const duckduckgo = defineBackend("duckduckgo", { endpoint: "https://html.duckduckgo.com/html/" }, (search) => {
  const { recency, lang, region } = search.filters;
  return httpExchange(
    search,
    {
      parameters: { q: search.query, df: recency?.[0], kl: region && lang && `${region}-${lang}`.toLowerCase() },
      headers: { accept: "text/html", "user-agent": "Mozilla/5.0 (compatible; kiv)" },
    },
    ({ text }) => ({ sources: readResultPage(text) }),
  );
});

/** A hit reaches from its title to the next one, so that a hit without a snippet doesn't get its neighbour's. */
export function readResultPage(html: string): WebSource[] {
  const titles = linksOfClass(html, "result__a");
  return titles.flatMap(({ index, 0: tag }, place) => {
    const hit = html.slice(index, titles[place + 1]?.index);
    const [snippet] = linksOfClass(hit, "result__snippet");
    const href = /\shref="([^"]*)"/i.exec(tag.slice(tag.search(/\sclass=/i)))?.[1] ?? "";
    const fields = {
      url: targetOf(href),
      title: linkText(hit),
      snippet: snippet && linkText(hit.slice(snippet.index)),
    };
    return sourceOf(fields) ?? [];
  });
}

function linksOfClass(html: string, name: string): RegExpExecArray[] {
  const classOf = (tag: string): string => /\sclass="([^"]*)"/i.exec(tag)?.[1] ?? "";
  return [...html.matchAll(LINK_TAG)].filter(([tag]) => classOf(tag).toLowerCase().includes(name));
}

/** Most links lead to the engine's own redirect, with the real address in "uddg". */
function targetOf(href: string): string | undefined {
  const link = decodeCharacters(href).replace(/^\/\//, "https://");
  const wrapped = /uddg=([^&]*)/.exec(link)?.[1];
  if (wrapped === undefined) return /^https?:\/\//.test(link) ? link : undefined;
  try {
    return decodeURIComponent(wrapped);
  } catch {
    // One broken link doesn't spoil the page.
    return undefined;
  }
}

/** The text of the link with which the HTML begins. */
function linkText(html: string): string {
  const [link = ""] = html.split(/<\/a>/i, 1);
  return decodeCharacters(link.replaceAll(/<[^<>]*>/g, "")).trim();
}

function decodeCharacters(text: string): string {
  return text.replaceAll(/&(?:#(x[\da-f]{1,6}|\d{1,7})|([a-z]{2,4}));/gi, (reference, code?: string, name = "") => {
    if (code === undefined) return NAMED_CHARACTERS.get(name) ?? reference;
    const point = Number(`0${code}`);
    return point <= 0x10ffff ? String.fromCodePoint(point).toWellFormed() : reference;
  });
}
