import type { RequestImageVersion } from "@quorvane-ai/kiv-attachment";
import type { ImageLocation } from "./request-images.ts";

/** An image of a request that went out as an uploaded file. */
export interface SentFile {
  readonly fileId: string;
  readonly version: RequestImageVersion;
  readonly location: ImageLocation;
}

const SPEAKS_OF_FILE = /\bfile/i;
const GONE = /expired|not[ _-]?found|deleted|do(?:es)? not exist|not created under (?:this|your) account/i;
const FILE_ID = String.raw`file[ _-]?(?:id|api)`;
const INVALID_ID = new RegExp(`invalid.{0,20}?${FILE_ID}|${FILE_ID}.{0,20}?invalid`, "is");
const STORAGE_FULL = /\bstorage\b.*\b(?:quota|limit|full|capacity)\b|\b(?:quota|limit|full|capacity)\b.*\bstorage\b/is;

/** Whether a provider refuses a request because a file that it names is no longer there. */
export function providerRejectedFileId(detail: string): boolean {
  return SPEAKS_OF_FILE.test(detail) && (GONE.test(detail) || INVALID_ID.test(detail));
}

/** Whether the provider has no room for another file. */
export function isStorageFull(detail: string): boolean {
  return STORAGE_FULL.test(detail);
}

/** Whether the detail names this very file, and not one whose id contains the same letters. */
export function detailNamesFileId(detail: string, fileId: string): boolean {
  return new RegExp(String.raw`(?<![\p{L}\p{N}_-])${RegExp.escape(fileId)}(?![\p{L}\p{N}_-])`, "u").test(detail);
}

/** Tells people which image a provider could not read, as far as that can be known. */
export function normalizedImageDiagnostic(
  files: readonly SentFile[],
  providerMessage: string,
  providerDetail: string,
): string {
  const named = files.find((file) => detailNamesFileId(providerDetail, file.fileId));
  const target = named ?? (files.length === 1 ? files[0] : undefined);
  const advice =
    "The provider rejected bytes already normalized by the harness; PNG, JPEG, WebP, and GIF remain supported input formats.";
  if (target !== undefined) {
    return `Quorvane rejected normalized image ${normalizedImageFacts(target)}: ${providerMessage}. ${advice}`;
  }
  const distinct = new Map(
    files.map((file) => [JSON.stringify([file.version.variantId, file.location.message, file.location.image]), file]),
  );
  const candidates = [...distinct.values()].map(normalizedImageFacts).join("; ");
  return `Quorvane rejected a normalized request image: ${providerMessage}. Candidate images: ${candidates}. ${advice}`;
}

function normalizedImageFacts({ version, location }: SentFile): string {
  const { attachment, mediaType, hasAlpha, width, height } = version;
  const colour = hasAlpha ? "sRGBA" : "sRGB";
  const name = attachment.name ?? attachment.attachmentId;
  return `"${name}" at message ${location.message}, image ${location.image} (${mediaType}, 8-bit ${colour}, ${width}x${height})`;
}
