/*
 * Loads the remote images of a mail and writes them into its HTML as data URIs. One connection
 * serves the whole mail, and loadImage handles each link: it checks the address, follows redirects
 * by itself, limits the size and reads the type from the bytes. A refused image comes back as a
 * reason, not as an exception.
 */
import {
  checkUrl,
  inlineRemoteImages,
  sniffImageType,
  type InlinedImages,
  type LoadedImage,
} from "@plenvaro/channels/messages";
import { createPublicFetch, type PageFetch } from "@plenvaro/web-pages";

/**
 * The limit is for each image, not for the mail. Exactly 2,097,152 bytes still pass.
 */
const MAX_BYTES = 2 * 1024 * 1024;
const MAX_REDIRECTS = 3;
const DEADLINE_MS = 10_000;

/** Fetches a mail's images from the public internet, without cookies or a referrer. */
export async function withRemoteImages(html: string, stop: AbortSignal): Promise<InlinedImages> {
  const connection = createPublicFetch();
  try {
    // Each link gets its own deadline, and its redirects share it, because the same signal is
    // handed on from hop to hop.
    return await inlineRemoteImages(html, (link) =>
      loadImage(connection.fetch, link, AbortSignal.any([stop, AbortSignal.timeout(DEADLINE_MS)])),
    );
  } finally {
    await connection.close();
  }
}

export async function loadImage(fetch: PageFetch, link: string, signal: AbortSignal, hops = 0): Promise<LoadedImage> {
  const url = await checkUrl(link);
  if (typeof url === "string") return { ok: false, reason: url };
  // Redirects are not left to fetch, so that every new address goes through checkUrl first.
  const { status, headers, body } = await fetch(url.href, {
    headers: { accept: "image/*" },
    redirect: "manual",
    signal,
  });
  if (status !== 200 || !body) {
    await body?.cancel();
    const next = headers.get("location");
    // Hops 0, 1 and 2 may follow a location and hop 3 may not, so one link costs at most four
    // requests.
    return next && hops < MAX_REDIRECTS
      ? loadImage(fetch, new URL(next, url).href, signal, hops + 1)
      : { ok: false, reason: "status" };
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    // Returning from the loop also cancels the rest of the body, so a large file is not downloaded
    // to its end.
    if (size > MAX_BYTES) return { ok: false, reason: "too_large" };
    chunks.push(chunk);
  }
  const bytes = Buffer.concat(chunks);
  const type = sniffImageType(bytes);
  return type
    ? { ok: true, data_uri: `data:${type};base64,${bytes.toString("base64")}` }
    : { ok: false, reason: "no_image" };
}
