import type { Clock } from "@plenvaro/core";
import { BlobError } from "./blob-error.ts";
import { assertKey, blobUri } from "./blob-key.ts";
import { metadataOf, statOf, type BlobMeta, type BlobStat, type StoredHead } from "./blob-metadata.ts";
import { open, seal, type RawCipher } from "./envelope.ts";

export interface BlobStoreOptions {
  clock: Clock;
  /** Seals the bodies that are about a data subject. Without one they are stored as they are. */
  cipher?: RawCipher | undefined;
}

export interface StoredBlob extends StoredHead {
  bytes: Uint8Array;
}

export interface BlobEntry {
  key: string;
  /** Of the bytes as they are stored. */
  size: number;
}

export interface PresignOptions {
  method?: string;
  /** In seconds. */
  expiresIn?: number;
}

export interface BlobStoreDescription {
  kind: "local" | "s3";
  display: string;
  encrypted: boolean;
}

const DEFAULT_CONTENT_TYPE = "application/octet-stream";

/** Bodies by key, with what is known about them. Where they lie is up to the subclass. */
export abstract class BlobStore {
  protected readonly clock: Clock;
  protected readonly cipher: RawCipher | undefined;

  constructor({ clock, cipher }: BlobStoreOptions) {
    this.clock = clock;
    this.cipher = cipher;
  }

  async put(key: string, body: Uint8Array, meta: BlobMeta = {}) {
    assertKey(key);
    const { content_type, subject_ref } = meta;
    const encrypted = this.cipher !== undefined && Boolean(subject_ref);
    const metadata = metadataOf(meta, { size: body.length, stored_at: this.clock.now(), encrypted });
    const bytes = this.cipher && subject_ref ? await seal(this.cipher, subject_ref, key, body) : body;
    await this.write(key, { bytes, metadata, content_type: content_type ?? DEFAULT_CONTENT_TYPE });
    return { uri: blobUri(key), key, size: body.length, ...(content_type === undefined ? {} : { content_type }) };
  }

  /** Nothing for a missing blob. There are no bytes when the body can't be opened, as after its subject was erased. */
  async get(key: string): Promise<{ stat: BlobStat; bytes?: Uint8Array } | undefined> {
    const stored = await this.read(assertKey(key));
    if (!stored) return undefined;
    const stat = statOf(key, { ...stored, length: stored.bytes.length }, this.clock.now());
    // A plain body may begin like a sealed one: what was noted when it was stored decides.
    if (!stat.encrypted) return { stat, bytes: stored.bytes };
    const bytes = this.cipher && stat.subject_ref && (await open(this.cipher, stat.subject_ref, key, stored.bytes));
    return bytes ? { stat, bytes } : { stat };
  }

  async head(key: string): Promise<BlobStat | undefined> {
    const stored = await this.readHead(assertKey(key));
    return stored && statOf(key, stored, this.clock.now());
  }

  /** Copies a blob as it is stored, sealed or not, and reads it back. */
  async copyTo(target: BlobStore, key: string): Promise<void> {
    const stored = await this.read(assertKey(key));
    if (!stored) throw new BlobError(`The blob ${key} was gone before it was copied.`, "backend_error");
    await target.write(key, stored);
    const copy = await target.read(key);
    const isSame =
      copy !== undefined &&
      Buffer.compare(copy.bytes, stored.bytes) === 0 &&
      Object.entries(stored.metadata).every(([name, value]) => copy.metadata[name] === value);
    if (!isSame) throw new BlobError(`The copy of the blob ${key} differs from it.`, "backend_error");
  }

  async usage(): Promise<{ bytes: number; objects: number }> {
    const entries = await this.list("");
    return { bytes: entries.reduce((sum, { size }) => sum + size, 0), objects: entries.length };
  }

  /** A missing blob is no error. */
  abstract delete(key: string): Promise<void>;
  /** In the order of the keys. */
  abstract list(prefix: string): Promise<BlobEntry[]>;
  /** A direct address that works for a while, if there can be one. */
  abstract presign(key: string, options?: PresignOptions): Promise<string | undefined>;
  abstract describe(): BlobStoreDescription;
  /** Whether the storage answers. Absent for a store that is always there. */
  reachable?(): Promise<boolean>;

  protected abstract write(key: string, blob: StoredBlob): Promise<void>;
  protected abstract read(key: string): Promise<StoredBlob | undefined>;
  protected abstract readHead(key: string): Promise<StoredHead | undefined>;
}
