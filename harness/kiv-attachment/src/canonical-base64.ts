import { AttachmentError } from "./attachment-error.ts";

/**
 * The bytes of a Base64 text, which must be exactly the one that encoding them gives: equal uploads are equal texts, and
 * nothing can hide in blanks or spare bits.
 */
export function decodeCanonicalBase64(
  text: string,
  empty: "accept" | "reject",
  code: "INVALID_IMAGE_BASE64" | "INVALID_FILE_BASE64",
): Uint8Array {
  const bytes = Buffer.from(text, "base64");
  if (bytes.toString("base64") === text && (text !== "" || empty === "accept")) return bytes;
  const kind = code === "INVALID_IMAGE_BASE64" ? "Image" : "File";
  throw new AttachmentError(`${kind} upload is not canonical base64.`, code);
}
