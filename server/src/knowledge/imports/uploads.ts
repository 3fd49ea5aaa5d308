/*
 * Stores uploaded files as blobs with a knowledge source each, and finds and reads them again.
 * `storeUpload` writes the blob first and then registers its address as the source's `ref`;
 * reading goes the other way, from a source to its blob. Lookups answer with undefined rather than
 * throw when a file can't be had.
 */
import { BLOB_PREFIX } from "@plenvaro/blob";
import type { Knowledge, KnowledgeSource } from "@plenvaro/knowledge";
import { checkUpload, contentTypeOf } from "@plenvaro/knowledge/imports";
import type { BrandBlobs } from "../../assembly/brands/brand-blobs.ts";
import type { Brand } from "../../assembly/brand.ts";
import type { UploadFile } from "./material-reader.ts";

export interface SourceFile {
  bytes: Uint8Array;
  filename: string;
  content_type: string;
  size: number;
}

const SOURCE_FILE_MAX_BYTES = 32 * 1024 * 1024;
const UPLOAD_SUBJECT = "knowledge-uploads";

/** The same content is one blob and one source, however often it comes. Of a refused file nothing is stored. */
export async function storeUpload(
  brand: Brand,
  { intake }: Knowledge,
  uploaded_by: string,
  input: { filename: string; bytes: Uint8Array },
): Promise<KnowledgeSource> {
  const { filename, extension, content_type, sha256, size } = checkUpload(input);
  const meta = { filename, content_type, subject_ref: UPLOAD_SUBJECT, workspace_id: brand.id };
  // The key comes from the hash of the content, so the same bytes with the same extension land on
  // the same key and give the same `ref`.
  const { uri } = await brand.blobs.put(`knowledge/${sha256}.${extension}`, input.bytes, meta);
  const upload = { filename, uploaded_by, content_sha256: sha256, size };
  return intake.addSource({ kind: "upload", ref: uri, parser: "anydoc", acl_inherit: false, upload });
}

/** Nothing where the file isn't available, for whatever reason. */
export async function knowledgeSourceFile(
  { kind, ref, deleted_at }: KnowledgeSource,
  { blobs }: { blobs: BrandBlobs },
): Promise<SourceFile | undefined> {
  // Links, deleted sources and refs outside the blob store have no file to hand out.
  if (kind !== "upload" || deleted_at !== undefined || !ref.startsWith(BLOB_PREFIX)) return undefined;
  // A failed read is treated like a missing blob.
  const blob = await blobs.get(ref.slice(BLOB_PREFIX.length)).catch(() => undefined);
  if (!blob?.bytes || blob.bytes.length > SOURCE_FILE_MAX_BYTES) return undefined;
  // Without a stored name the last part of the ref serves: "knowledge/ab12.pdf" gives "ab12.pdf",
  // and the content type then follows from that name.
  const { filename = ref.slice(ref.lastIndexOf("/") + 1), content_type = contentTypeOf(filename) } = blob.stat;
  return { bytes: blob.bytes, filename, content_type, size: blob.bytes.length };
}

/** By its source's id, with "upload:" or without, or else the newest one with this file name. */
export function uploadSourceNamed({ intake }: Knowledge, ref: string): KnowledgeSource | undefined {
  // Only the id is compared without the prefix. File names are compared with the whole `ref`, so a
  // file whose name really begins with "upload:" is still found.
  const id = ref.replace(/^upload:/, "");
  return intake
    .sources()
    .findLast((source) => source.kind === "upload" && (source.id === id || source.filename === ref));
}

export async function uploadNamed(brand: Brand, knowledge: Knowledge, ref: string): Promise<UploadFile | undefined> {
  const source = uploadSourceNamed(knowledge, ref);
  // An unknown name and an unreadable blob both end as undefined, so a caller can't tell them
  // apart.
  const file = source && (await knowledgeSourceFile(source, brand));
  return source && file && { id: source.id, name: source.filename ?? file.filename, bytes: file.bytes };
}
