/**
 * Tells pictures and videos by their first bytes, not by the file's name; what fits no signature
 * gives undefined.
 */
export interface MediaKind {
  mime: string;
  ext: string;
  video: boolean;
}

/** Over the first bytes, read as Latin-1. The first that fits counts. */
const SIGNATURES: readonly [signature: RegExp, mime: string, ext: string][] = [
  [/^\x89PNG.{4}/s, "image/png", "png"],
  [/^\xff\xd8\xff/, "image/jpeg", "jpg"],
  [/^RIFF.{4}WEBP/s, "image/webp", "webp"],
  [/^GIF8.{2}/s, "image/gif", "gif"],
  [/^.{4}ftypqt.{2}/s, "video/quicktime", "mov"],
  [/^.{4}ftyp.{4}/s, "video/mp4", "mp4"],
  // oxlint-disable-next-line no-control-regex
  [/^\x1a\x45\xdf\xa3/, "video/webm", "webm"],
];
/**
 * The longest signatures need exactly this much: RIFF, any four bytes and WEBP make 12.
 */
const HEAD_BYTES = 12;

export function sniffMedia(head: Uint8Array): MediaKind | undefined {
  // Each byte becomes the character with the same code, so \x89 in a pattern matches the byte
  // 0x89.
  const text = String.fromCharCode(...head.subarray(0, HEAD_BYTES));
  const [, mime, ext] = SIGNATURES.find(([signature]) => signature.test(text)) ?? [];
  return mime && ext ? { mime, ext, video: mime.startsWith("video/") } : undefined;
}
