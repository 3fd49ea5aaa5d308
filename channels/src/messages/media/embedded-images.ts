/** The most that the images inside one mail may add to its HTML. */
export const MAX_INLINED_CID_CHARS = 2_000_000;

export interface EmbeddedPart {
  cid?: string;
  contentType: string;
  content: Uint8Array;
}

/** Over the first bytes, as Latin-1. */
const SIGNATURES = [
  ["image/jpeg", (head: string) => head.startsWith("\xff\xd8\xff")],
  ["image/png", (head: string) => head.startsWith("\x89PNG\r\n\x1a\n")],
  ["image/gif", (head: string) => /^GIF8[79]a/.test(head)],
  ["image/webp", (head: string) => head.startsWith("RIFF") && head.endsWith("WEBP")],
] as const;

const HEAD_BYTES = 12;

export function sniffImageType(bytes: Uint8Array): (typeof SIGNATURES)[number][0] | undefined {
  if (bytes.length < HEAD_BYTES) return undefined;
  const head = String.fromCharCode(...bytes.subarray(0, HEAD_BYTES));
  return SIGNATURES.find(([, fits]) => fits(head))?.[0];
}

/** Turns "cid:" links into data URIs while the budget lasts. `used` are the Content-IDs that were put in. */
export function inlineCidImages(
  html: string,
  attachments: readonly EmbeddedPart[],
  maxChars = MAX_INLINED_CID_CHARS,
): { html: string; used: Set<string> } {
  const images = new Map(
    attachments.flatMap((part) => (part.cid && /^image\/[\w.+-]+$/i.test(part.contentType) ? [[part.cid, part]] : [])),
  );
  if (images.size === 0) return { html, used: new Set() };
  const uris = new Map<string, string>();
  const used = new Set<string>();
  let budget = maxChars;
  const inlined = html.replace(/\bcid:([^"'\s>]{1,256})/gi, (link, reference: string) => {
    const cid = images.has(reference) ? reference : percentDecoded(reference);
    const image = images.get(cid);
    if (!image) return link;
    const uri = uris.get(cid) ?? dataUriOf(image);
    uris.set(cid, uri);
    if (uri.length > budget) return link;
    budget -= uri.length;
    used.add(cid);
    return uri;
  });
  return { html: inlined, used };
}

function dataUriOf({ contentType, content }: EmbeddedPart): string {
  return `data:${contentType.toLowerCase()};base64,${Buffer.from(content).toString("base64")}`;
}

function percentDecoded(reference: string): string {
  try {
    return decodeURIComponent(reference);
  } catch {
    // Then it names no image, and stays as it is.
    return reference;
  }
}
