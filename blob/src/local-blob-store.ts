import { createHash } from "node:crypto";
import { open, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { BlobError } from "./blob-error.ts";
import { assertKey } from "./blob-key.ts";
import type { StoredHead } from "./blob-metadata.ts";
import {
  BlobStore,
  type BlobEntry,
  type BlobStoreDescription,
  type BlobStoreOptions,
  type StoredBlob,
} from "./blob-store.ts";

export interface LocalBlobStoreOptions extends BlobStoreOptions {
  directory: string;
}

/** The header of a blob's file, as JSON after four bytes with its length. */
interface FileHeader extends StoredHead {
  key: string;
}

const LENGTH_BYTES = 4;
const FILE_NAME = /^[0-9a-f]{64}$/;
const READERS = 32;

/**
 * Blobs in a directory, each in one file, so that a body and what is known about it change together. A file is named
 * after the hash of its key: no platform's rules for names get in the way, and a key can be the start of another.
 */
export class LocalBlobStore extends BlobStore {
  private readonly directory: string;

  constructor({ directory, ...options }: LocalBlobStoreOptions) {
    super(options);
    this.directory = directory;
  }

  async list(prefix: string): Promise<BlobEntry[]> {
    const files = (await found(readdir(this.directory, { recursive: true, withFileTypes: true }))) ?? [];
    const paths = files
      .filter(({ name }) => FILE_NAME.test(name))
      .map(({ parentPath, name }) => join(parentPath, name));
    const entries: BlobEntry[] = [];
    const pending = paths.values();
    const readAll = async (): Promise<void> => {
      for (const path of pending) {
        const header = await found(readHeader(path));
        if (header?.key.startsWith(prefix)) entries.push({ key: header.key, size: header.length ?? 0 });
      }
    };
    await Promise.all(Array.from({ length: READERS }, readAll));
    return entries.sort((a, b) => (a.key < b.key ? -1 : 1));
  }

  async delete(key: string): Promise<void> {
    await reported(rm(this.pathOf(assertKey(key)), { force: true }));
  }

  /** Nobody serves the directory: readers go through the store. */
  async presign(key: string): Promise<undefined> {
    assertKey(key);
  }

  describe(): BlobStoreDescription {
    return { kind: "local", display: this.directory, encrypted: this.cipher !== undefined };
  }

  protected async write(key: string, { bytes, metadata, content_type }: StoredBlob): Promise<void> {
    const header = Buffer.from(JSON.stringify({ key, metadata, content_type }));
    const length = Buffer.alloc(LENGTH_BYTES);
    length.writeUInt32BE(header.length);
    const content = Buffer.concat([length, header, bytes]);
    await reported(writeFileAtomic(this.pathOf(key), content, { mode: 0o600, dirMode: 0o700 }));
  }

  protected read(key: string): Promise<StoredBlob | undefined> {
    return found(readBlob(this.pathOf(key)));
  }

  protected readHead(key: string): Promise<StoredHead | undefined> {
    return found(readHeader(this.pathOf(key)));
  }

  /** The file of a blob, for a copy of the directory that takes only some. */
  pathOf(key: string): string {
    const name = createHash("sha256").update(key).digest("hex");
    return join(this.directory, name.slice(0, 2), name);
  }
}

async function readBlob(path: string): Promise<StoredBlob> {
  const content = await readFile(path);
  const bodyAt = LENGTH_BYTES + content.readUInt32BE();
  const { metadata, content_type }: FileHeader = JSON.parse(content.toString("utf8", LENGTH_BYTES, bodyAt));
  return { metadata, content_type, bytes: content.subarray(bodyAt) };
}

async function readHeader(path: string): Promise<FileHeader> {
  const file = await open(path);
  try {
    const { buffer: length } = await file.read(Buffer.alloc(LENGTH_BYTES));
    const { buffer: header } = await file.read(Buffer.alloc(length.readUInt32BE()));
    const { size } = await file.stat();
    return { ...JSON.parse(header.toString()), length: size - LENGTH_BYTES - header.length };
  } finally {
    await file.close();
  }
}

/** What was read; nothing, when there is no such file. */
async function found<T>(reading: Promise<T>): Promise<T | undefined> {
  try {
    return await reported(reading);
  } catch (error) {
    if (error instanceof BlobError && (error.cause as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

async function reported<T>(operation: Promise<T>): Promise<T> {
  try {
    return await operation;
  } catch (cause) {
    throw new BlobError(`The blob directory failed: ${(cause as Error).message}`, "backend_error", { cause });
  }
}
