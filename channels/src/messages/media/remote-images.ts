import type { PublicHostOptions } from "@plenvaro/core";
import { checkPublicHost } from "@plenvaro/core/addresses";

/** Holds an image's link in place of `src`, so that showing the mail tells its sender nothing. */
export const REMOTE_SRC = "data-pv-remote-src";

export const REMOTE_IMAGE_MAX_COUNT = 40;
/** The most that the images may add to one mail, which can name the same one thousands of times. */
const MAX_INLINED_CHARS = 20_000_000;

export type LoadedImage = { ok: true; data_uri: string } | { ok: false; reason: string };

export interface InlinedImages {
  html: string;
  /** Both count distinct links. */
  shown: number;
  failed: number;
}

// In sanitised HTML, "<" and ">" stand only around tags.
const IMAGE_TAG = /<img\b([^<>]*)>/gi;
const ATTRIBUTE = /([a-z_:][\w:.-]*)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+)))?/gi;
const ESCAPES = new Map([
  ["&amp;", "&"],
  ["&quot;", '"'],
  ["&lt;", "<"],
  ["&gt;", ">"],
  ["&#39;", "'"],
]);

/** Every attribute of a tag in its order, with its value as it is written. */
export function parseAttributes(text: string): { name: string; value: string }[] {
  return Array.from(text.matchAll(ATTRIBUTE), ([, name = "", double, single, bare]) => ({
    name,
    value: double ?? single ?? bare ?? "",
  }));
}

/** Lets the reader's browser load the images, as for a trusted sender. */
export function restoreRemoteImages(html: string): string {
  return withSources(html, (link) => link);
}

/** Puts the images that `load` gets into the HTML. The others stay disarmed, and can be asked for again. */
export async function inlineRemoteImages(
  html: string,
  load: (url: string) => Promise<LoadedImage>,
  { maxCount = REMOTE_IMAGE_MAX_COUNT, concurrency = 4 } = {},
): Promise<InlinedImages> {
  const links = html.matchAll(IMAGE_TAG).map(([, attributes = ""]) => heldLinkIn(attributes));
  const urls = new Set(links.filter((link) => link !== undefined).map(urlOf));
  const queue = [...urls].slice(0, maxCount).values();
  const loaded = new Map<string, string>();
  const work = async (): Promise<void> => {
    for (const url of queue) {
      const image = await Promise.try(load, url).catch((): LoadedImage => ({ ok: false, reason: "error" }));
      if (image.ok) loaded.set(url, image.data_uri.replaceAll('"', "&quot;"));
    }
  };
  await Promise.all(Array.from({ length: concurrency }, work));
  const shown = new Set<string>();
  let budget = MAX_INLINED_CHARS;
  const inlined = withSources(html, (link) => {
    const uri = loaded.get(urlOf(link));
    if (uri === undefined || uri.length > budget) return undefined;
    budget -= uri.length;
    shown.add(urlOf(link));
    return uri;
  });
  return { html: inlined, shown: shown.size, failed: urls.size - shown.size };
}

/**
 * Whether an image may be fetched. A name can resolve differently a moment later, so the fetch itself still has to go
 * through the public connector.
 */
export async function checkUrl(
  raw: string,
  lookup?: PublicHostOptions["lookup"],
  realLookup?: PublicHostOptions["realLookup"],
): Promise<URL | "bad_url" | "blocked_host"> {
  const url = URL.parse(raw);
  if (!url || !["http:", "https:"].includes(url.protocol) || url.username || url.password) return "bad_url";
  if (!["", "80", "443"].includes(url.port)) return "blocked_host";
  return (await checkPublicHost(url.hostname, { lookup, realLookup })).ok ? url : "blocked_host";
}

function withSources(html: string, sourceOf: (link: string) => string | undefined): string {
  return html.replace(IMAGE_TAG, (tag, attributes: string) => {
    const link = heldLinkIn(attributes);
    const source = link && sourceOf(link);
    return source ? tag.replace(`${REMOTE_SRC}="${link}"`, () => `src="${source}"`) : tag;
  });
}

function heldLinkIn(attributes: string): string | undefined {
  return parseAttributes(attributes).find(({ name }) => name === REMOTE_SRC)?.value;
}

function urlOf(link: string): string {
  return link.replace(/&(?:amp|quot|lt|gt|#39);/g, (escape) => ESCAPES.get(escape) ?? escape);
}
