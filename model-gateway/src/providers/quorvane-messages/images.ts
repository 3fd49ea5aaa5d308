import { createHash } from "node:crypto";
import {
  API_VERSION,
  detailNamesFileId,
  FILE_EXPIRY,
  parseFileObject,
  providerRejectedFileId,
} from "@quorvane-ai/kiv-llm-quorvane/api";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { ChatMessage } from "../../wire/chat-message.ts";
import { callEndpoint, type EndpointOptions } from "../../wire/endpoint.ts";
import type { ImagePart } from "./request.ts";
import type { UploadIndex, UploadRecord } from "./upload-index.ts";

export interface RequestImage {
  key: string;
  data: Buffer<ArrayBuffer>;
  mime: string;
}

/** Where one credential's images are kept. */
export interface FileShelf {
  endpoint: EndpointOptions;
  scope: string;
  index: UploadIndex;
  now: () => number;
}

/** By image identity. */
export type UploadedImages = Map<string, UploadRecord>;

const MARGIN_MS = FILE_EXPIRY.refreshMarginSeconds * 1000;
const UPLOAD_SILENCE_MS = 30_000;

export function imageIdentity({ mime, data }: ImagePart): string {
  return `${mime}:${data}`;
}

/** Each distinct image once, by its identity, in the order of first appearance. */
export function requestImages(messages: readonly ChatMessage[]): Map<string, RequestImage> {
  const images = new Map<string, RequestImage>();
  for (const part of messages.flatMap(({ content }) => (typeof content === "string" ? [] : content))) {
    if (part.type !== "image" || images.has(imageIdentity(part))) continue;
    const data = Buffer.from(part.data, "base64");
    const key = createHash("sha256").update(`${part.mime}\n`).update(data).digest("hex");
    images.set(imageIdentity(part), { key, data, mime: part.mime });
  }
  return images;
}

/** Uploads the images that aren't there yet. After an upload has failed, it tries no further one. */
export async function uploadImages(
  images: ReadonlyMap<string, RequestImage>,
  shelf: FileShelf,
  signal: AbortSignal | undefined,
): Promise<UploadedImages> {
  const uploaded: UploadedImages = new Map();
  let takesFiles = true;
  for (const [identity, image] of images) {
    let record = shelf.index.get(shelf.scope, image.key, shelf.now(), MARGIN_MS);
    if (record === undefined && takesFiles) {
      // Files only save bytes: the image goes in the request instead, and that tells of a bad key or a dead endpoint.
      record = await upload(image, shelf, signal).catch(() => undefined);
      signal?.throwIfAborted();
      takesFiles = record !== undefined;
    }
    if (record !== undefined) uploaded.set(identity, record);
  }
  return uploaded;
}

/**
 * Forgets the files that an error says are gone, and answers the identities of their images. When the error doesn't
 * say which, it may be any of them.
 */
export function forgetLostFiles(uploaded: UploadedImages, detail: string, index: UploadIndex): string[] {
  if (!providerRejectedFileId(detail)) return [];
  const named = [...uploaded].filter(([, { fileId }]) => detailNamesFileId(detail, fileId));
  const lost = named.length > 0 ? named : [...uploaded];
  for (const [, { scope, imageKey, fileId }] of lost) index.remove(scope, imageKey, fileId);
  return lost.map(([identity]) => identity);
}

async function upload(
  { key, data, mime }: RequestImage,
  { endpoint, scope, index, now }: FileShelf,
  signal: AbortSignal | undefined,
): Promise<UploadRecord> {
  const body = new FormData();
  body.set("file", new File([data], `plenvaro-image-${key}.${mime.slice("image/".length)}`, { type: mime }));
  const file = await callEndpoint(
    { ...endpoint, silenceMs: UPLOAD_SILENCE_MS },
    { path: "/files", body, headers: { "anthropic-version": API_VERSION }, signal },
    async (answer) => parseFileObject((await answer.json()) as JsonValue, "upload a file"),
  );
  const record = { scope, imageKey: key, fileId: file.id, expiresAt: now() + FILE_EXPIRY.lifetimeSeconds * 1000 };
  index.put(record, now(), MARGIN_MS);
  return record;
}
