/*
 * Keeps files of matters in the brand's blob store, each under a key made of its matter and a
 * fresh random id. Images and other files are written by the same `put`, which records name and
 * type as metadata, and `get` rebuilds the file from that. A file is found only together with the
 * matter it was stored under.
 */
import { randomUUID } from "node:crypto";
import { contentTypeOf } from "@plenvaro/knowledge/imports";
import type { BrandBlobs } from "../assembly/brands/brand-blobs.ts";
import type { AttachmentBytes } from "../knowledge/index.ts";
import type { StoredImage } from "../work/matter-images.ts";
import { imageMimeOf } from "./reading/file-kinds.ts";
import { shownName } from "./texts/file-text.ts";

export interface StoredFile {
  name: string;
  mime: string;
  bytes: Uint8Array;
}

/** The bytes of what people attach in matters. A stored file never changes, so whoever approved it knows what leaves. */
export interface ConversationFiles extends AttachmentBytes {
  /** Nothing for bytes that are no image. */
  putImage(matter_id: string, bytes: Uint8Array): Promise<StoredImage | undefined>;
  get(matter_id: string, attachment_id: string): Promise<StoredFile | undefined>;
}

/**
 * The form that `put` hands out: "att_" and the 36 characters of a UUID. Slashes and dots don't
 * match, so an id can't bend the key towards another path.
 */
const ID = /^att_[\da-f-]{36}$/;
/** So that they are sealed where the server has a key. */
const SUBJECT = "conversation-files";
const UNKNOWN_TYPE = "application/octet-stream";

export function openConversationFiles(blobs: BrandBlobs, workspace_id: string): ConversationFiles {
  const keyOf = (matter_id: string, id: string): string => `conversations/${matter_id}/${id}`;

  async function put(matter_id: string, bytes: Uint8Array, name: string, mime: string) {
    const id = `att_${randomUUID()}`;
    const meta = { filename: shownName({ name }), content_type: mime, subject_ref: SUBJECT, workspace_id };
    await blobs.put(keyOf(matter_id, id), bytes, meta);
    return { id, mime, size: bytes.length };
  }

  async function get(matter_id: string, id: string): Promise<StoredFile | undefined> {
    // An id of another form, such as a mail's "raw_" one, gives undefined without a lookup, and
    // the caller can then try elsewhere.
    const blob = ID.test(id) ? await blobs.get(keyOf(matter_id, id)) : undefined;
    if (!blob?.bytes) return undefined;
    const { filename = id, content_type = UNKNOWN_TYPE } = blob.stat;
    return { name: filename, mime: content_type, bytes: blob.bytes };
  }

  return {
    get,
    read: async (matter_id, id) => (await get(matter_id, id))?.bytes,
    // The bytes count before the name: an image sent as "notes.txt" is stored with its image type,
    // and the name decides only when no image is recognised.
    putFile: (matter_id, bytes, name) => put(matter_id, bytes, name, imageMimeOf(bytes) ?? contentTypeOf(name)),
    async putImage(matter_id, bytes) {
      const mime = imageMimeOf(bytes);
      return mime === undefined ? undefined : { kind: "image", ...(await put(matter_id, bytes, "image", mime)) };
    },
  };
}
