/*
 * Turns what a person sends in a matter into attachments: pictures are stored and described with a
 * note, files are read and their originals kept. Pictures uploaded earlier and those sent inline
 * first become the same `Picture`, so that both are numbered and described alike. The attachments
 * are returned, not put on the timeline here, though the timeline's earlier images decide the
 * numbering and which uploads are refused.
 */
import { randomUUID } from "node:crypto";
import { ApiError, type ChatImage, type UploadedFile } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Attachment, Work } from "@plenvaro/work";
import { keepFileOriginal } from "../knowledge/index.ts";
import type { ConversationFiles } from "./conversation-files.ts";
import type { Readers } from "./readers.ts";
import type { FileText } from "./texts/file-text.ts";

/** What a person sends along with their words. */
export interface SentMedia {
  files?: readonly UploadedFile[] | undefined;
  images?: readonly ChatImage[] | undefined;
  /** The ids of images that were uploaded to the matter before. */
  uploads?: readonly string[] | undefined;
}

interface MatterFilesDeps {
  work: Work;
  store: ConversationFiles;
  readers: Readers;
}

interface Picture {
  id: string;
  mime: string;
  bytes: Uint8Array;
}

export const NO_IMAGE = "图片只能是 PNG、JPEG、GIF 或 WebP";

const EXTENSIONS = new Map([
  ["image/jpeg", "jpg"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
]);

/** Stores what a person attaches in a matter, and reads it for the agent. */
export async function attachToMatter(
  { work, store, readers }: MatterFilesDeps,
  actor: Required<Actor>,
  { matter_id, said }: { matter_id: string; said: string },
  { files = [], images = [], uploads = [] }: SentMedia,
): Promise<Attachment[]> {
  // Serves both to refuse an upload that was already sent and to continue the numbering. With
  // files alone the timeline isn't read.
  const known = uploads.length + images.length > 0 ? imagesIn(work, matter_id) : [];
  // Uploads come before inline images, and this order fixes their numbers. All are awaited before
  // any reading starts, so a refused picture ends the call before a model is asked or a file is
  // kept.
  const pictures = [
    ...(await Promise.all(uploads.map((id) => uploadedPicture(store, known, matter_id, id)))),
    ...(await Promise.all(images.map(({ data }) => storedPicture(store, matter_id, Buffer.from(data, "base64"))))),
  ];
  const seen = pictures.map(async ({ id, mime, bytes }, index): Promise<Attachment> => {
    // With three images on the timeline, one upload and one inline image become 4 and 5.
    const n = known.length + index + 1;
    // Types outside the map, PNG among them, get "png".
    const name = `图片-${n}.${EXTENSIONS.get(mime) ?? "png"}`;
    return {
      id,
      kind: "image",
      name,
      mime,
      size: bytes.length,
      n,
      ...(await readers.noteOf(actor, { bytes, mime, said })),
    };
  });
  const read = files.map(async (file): Promise<Attachment> => {
    const attachment = attachmentOf(await readers.fileOf(actor, file));
    // Spread last, so the fields it returns win over those from reading.
    return { ...attachment, ...(await keepFileOriginal(store, matter_id, file, attachment)) };
  });
  // Pictures stand before files, whichever finishes first, and one failure rejects the whole call.
  return Promise.all([...seen, ...read]);
}

/** As a conversation's file is put before a model. */
export function fileOfAttachment({ name, text = "", unreadable }: Attachment): FileText {
  // An attachment without text counts as empty, with `chars` 0.
  return { name, chars: text.length, text, ...(unreadable !== undefined && { unreadable }) };
}

export function attachmentOf({ name, text, unreadable }: FileText): Attachment {
  // Empty text is left out rather than stored as "", and `chars` is dropped because
  // `fileOfAttachment` derives it again.
  return { id: `att_${randomUUID()}`, kind: "file", name, ...(text && { text }), ...(unreadable && { unreadable }) };
}

async function uploadedPicture(
  store: ConversationFiles,
  sent: readonly Attachment[],
  matter_id: string,
  id: string,
): Promise<Picture> {
  // An image already on the timeline is treated like a missing one, so an upload is sent once.
  const file = sent.some((image) => image.id === id) ? undefined : await store.get(matter_id, id);
  if (!file) throw new ApiError("invalid_input", `没有这张图，或者已经发过了：${id}`);
  return { id, ...file };
}

/**
 * The type comes from the stored bytes, not from what the sender declared.
 */
async function storedPicture(store: ConversationFiles, matter_id: string, bytes: Uint8Array): Promise<Picture> {
  const stored = await store.putImage(matter_id, bytes);
  if (!stored) throw new ApiError("invalid_input", NO_IMAGE);
  return { id: stored.id, mime: stored.mime, bytes };
}

function imagesIn(work: Work, matter_id: string): Attachment[] {
  const attachments = work.store.listMatterEvents(matter_id).flatMap((event) => event.attachments ?? []);
  return attachments.filter(({ kind }) => kind === "image");
}
