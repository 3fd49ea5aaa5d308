import type { BlobEntry } from "./blob-store.ts";

export interface ListingPage {
  entries: BlobEntry[];
  isTruncated: boolean;
  next: string | undefined;
}

/** Reads a page of a bucket's listing. */
export function parseListing(xml: string): ListingPage {
  const entries: BlobEntry[] = [];
  for (const [, content = ""] of xml.matchAll(/<Contents>([\s\S]*?)<\/Contents>/g)) {
    const key = textOf(content, "Key");
    if (key) entries.push({ key, size: Number(textOf(content, "Size") ?? 0) });
  }
  const isTruncated = textOf(xml, "IsTruncated") === "true";
  return { entries, isTruncated, next: textOf(xml, "NextContinuationToken") };
}

function textOf(xml: string, element: string): string | undefined {
  const text = new RegExp(`<${element}>([^<]*)</${element}>`).exec(xml)?.[1];
  return text?.replace(/&(?:#x([0-9a-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi, (_, hex, decimal, name) => {
    if (name) return ENTITIES[name] ?? "";
    return String.fromCodePoint(hex ? parseInt(hex, 16) : Number(decimal));
  });
}

const ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };
