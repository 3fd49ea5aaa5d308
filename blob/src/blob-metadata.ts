import { BlobError } from "./blob-error.ts";
import { blobUri } from "./blob-key.ts";

/** The metadata that a caller gives with a body. */
export interface BlobMeta {
  /** The data subject that the body is about. */
  subject_ref?: string;
  content_type?: string;
  filename?: string;
  workspace_id?: string;
  extra?: Record<string, string>;
}

/** What is known about a stored body. */
export interface BlobStat {
  key: string;
  uri: string;
  size: number;
  content_type?: string;
  filename?: string;
  subject_ref?: string;
  workspace_id?: string;
  stored_at: string;
  encrypted: boolean;
  extra: Record<string, string>;
}

/** Short texts by name that are stored with a body. All of them can stand in a header. */
export type StoredMetadata = Record<string, string>;

export interface StoredHead {
  metadata: StoredMetadata;
  content_type?: string;
  /** Of the bytes as they are stored. */
  length?: number;
  modified_at?: string;
}

const EXTRA_NAME = /^[a-z0-9-]{1,40}$/;
const EXTRA_PREFIX = "x-";

export function metadataOf(
  { filename, subject_ref, workspace_id, extra = {} }: BlobMeta,
  { size, stored_at, encrypted }: Pick<BlobStat, "size" | "stored_at" | "encrypted">,
): StoredMetadata {
  const metadata: StoredMetadata = { size: String(size), "stored-at": stored_at, encrypted: encrypted ? "1" : "0" };
  if (filename) metadata.filename = encoded(filename);
  if (subject_ref) metadata.subject = encoded(subject_ref);
  if (workspace_id) metadata.workspace = workspace_id;
  for (const [name, value] of Object.entries(extra)) {
    if (!EXTRA_NAME.test(name)) throw new BlobError(`illegal meta key: ${name}`, "invalid_input");
    metadata[EXTRA_PREFIX + name] = encoded(value);
  }
  return metadata;
}

export function statOf(key: string, head: StoredHead, now: string): BlobStat {
  const { metadata, content_type, length = 0, modified_at = now } = head;
  const filename = decoded(metadata.filename);
  const subject_ref = decoded(metadata.subject);
  const workspace_id = metadata.workspace;
  const extra: Record<string, string> = {};
  for (const [name, value] of Object.entries(metadata)) {
    const text = name.startsWith(EXTRA_PREFIX) ? decoded(value) : undefined;
    if (text !== undefined) extra[name.slice(EXTRA_PREFIX.length)] = text;
  }
  return {
    key,
    uri: blobUri(key),
    size: /^\d+$/.test(metadata.size ?? "") ? Number(metadata.size) : length,
    ...(content_type === undefined ? {} : { content_type }),
    ...(filename === undefined ? {} : { filename }),
    ...(subject_ref === undefined ? {} : { subject_ref }),
    ...(workspace_id === undefined ? {} : { workspace_id }),
    stored_at: metadata["stored-at"] ?? modified_at,
    encrypted: metadata.encrypted === "1",
    extra,
  };
}

function encoded(text: string): string {
  return encodeURIComponent(text.toWellFormed());
}

/** Another program may have written something else: that is left out. */
function decoded(text: string | undefined): string | undefined {
  if (text === undefined) return undefined;
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}
