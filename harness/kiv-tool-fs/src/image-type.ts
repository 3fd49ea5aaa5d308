/**
 * Recognises four image formats by their leading bytes alone; a short or empty buffer matches
 * none.
 */
const PNG = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
const JPEG = Buffer.from([0xff, 0xd8, 0xff]);

/** The media type that the first bytes of an image tell. */
export function imageTypeOf(bytes: Buffer): string | undefined {
  const startsWith = (signature: Buffer): boolean => bytes.subarray(0, signature.length).equals(signature);
  const textAt = (start: number, end: number): string => bytes.toString("latin1", start, end);
  if (startsWith(PNG)) return "image/png";
  if (startsWith(JPEG)) return "image/jpeg";
  if (["GIF87a", "GIF89a"].includes(textAt(0, 6))) return "image/gif";
  // Other formats share the RIFF container, so bytes 8 to 11 have to say WEBP too.
  return textAt(0, 4) === "RIFF" && textAt(8, 12) === "WEBP" ? "image/webp" : undefined;
}
