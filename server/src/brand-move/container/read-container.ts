/*
 * Opens a brand package and reads single entries out of it, checking them against the hashes in
 * its trailer. openPackage finds out where each entry lies and returns a BrandPackage, which
 * readEntry and extractTo need. The header is checked at once, an entry only while it is read.
 * Each read opens the file again by its path, so the file must stay in place and unchanged as long
 * as the BrandPackage is in use.
 */
import { createHash, hash } from "node:crypto";
import { mkdir, open, rm, stat, type FileHandle } from "node:fs/promises";
import { dirname } from "node:path";
import type { ZodType } from "zod";
import { BrandMigrationError } from "../migration-error.ts";
import { pipeRange, readExact } from "./chunks.ts";
import { CONTAINER_VERSION, Header, MAGIC_HEAD, MAX_META_BYTES, PREAMBLE_BYTES, Trailer, type Sink } from "./format.ts";

export interface BrandPackage {
  file: string;
  bytes: number;
  header: Header;
  /** By an entry's path. */
  ranges: Map<string, { start: number; bytes: number }>;
  digests: Map<string, string>;
}

/** Reads header and trailer, and no entry. */
export async function openPackage(file: string): Promise<BrandPackage> {
  await using handle = await openFile(file);
  const headerBytes = await readHeader(handle);
  const header = parse(Header, headerBytes, "包头损坏");
  const ranges: BrandPackage["ranges"] = new Map();
  let end = PREAMBLE_BYTES + headerBytes.length;
  // The header gives only sizes, so the positions are added up in its order. After a header of 100
  // bytes, entries of 10 and 5 bytes start at 116 and 126, and the trailer at 131.
  for (const { path, bytes } of header.entries) {
    ranges.set(path, { start: end, bytes });
    end += bytes;
  }
  const { size } = await handle.stat();
  const truncated = "包不完整（文件被截断）";
  // A trailer takes at least one byte. This also keeps the length for readExact below from being
  // negative.
  if (size <= end) throw new BrandMigrationError("corrupt", truncated);
  if (size - end > MAX_META_BYTES) throw new BrandMigrationError("corrupt", "包头损坏");
  const trailer = parse(Trailer, await readExact(handle, end, size - end), truncated);
  // The hash is taken over the bytes as they were read, since JSON that is parsed and written
  // again may differ.
  if (trailer.header_sha256 !== hash("sha256", headerBytes)) throw new BrandMigrationError("corrupt", "包头损坏");
  return { file, bytes: size, header, ranges, digests: new Map(Object.entries(trailer.sha256)) };
}

async function openFile(file: string): Promise<FileHandle> {
  try {
    // Opening a pipe would wait for ever.
    if (!(await stat(file)).isFile()) throw new Error("not a file");
    return await open(file);
  } catch (error) {
    // Whatever goes wrong here is reported as not found, be it a directory or a missing
    // permission.
    throw new BrandMigrationError("not_found", `找不到这个文件：${file}`, error);
  }
}

async function readHeader(handle: FileHandle): Promise<Buffer> {
  const preamble = await readExact(handle, 0, PREAMBLE_BYTES);
  if (preamble.toString("latin1", 0, 8) !== MAGIC_HEAD) {
    throw new BrandMigrationError("invalid_input", "这不是 Plenvaro的品牌数据包");
  }
  // Checked before the length is used, because a newer container may be laid out differently. An
  // older version number passes.
  if (preamble.readUInt32BE(8) > CONTAINER_VERSION) throw tooNew();
  const length = preamble.readUInt32BE(12);
  // The field can claim almost 4 GiB, so it is limited before readExact allocates that much.
  if (length === 0 || length > MAX_META_BYTES) throw new BrandMigrationError("corrupt", "包头损坏");
  return readExact(handle, PREAMBLE_BYTES, length);
}

export function tooNew(): BrandMigrationError {
  return new BrandMigrationError("unsupported_version", "这个包是更新版本的Plenvaro导出的，请先升级Plenvaro");
}

function parse<Value>(schema: ZodType<Value>, bytes: Buffer, problem: string): Value {
  try {
    return schema.parse(JSON.parse(bytes.toString()));
  } catch (error) {
    throw new BrandMigrationError("corrupt", problem, error);
  }
}

/** The entry is known to be sound only when this returns: by then all of it has gone to `sink`. */
export async function readEntry(pkg: BrandPackage, path: string, sink: Sink, signal?: AbortSignal): Promise<void> {
  const range = pkg.ranges.get(path);
  if (!range) throw new BrandMigrationError("not_found", `包里没有这一项：${path}`);
  const digest = createHash("sha256");
  await using handle = await openFile(pkg.file);
  const hashing: Sink = (chunk) => {
    digest.update(chunk);
    // The sink's result must be passed on, so that pipeRange waits for it. Otherwise the next read
    // would overwrite a piece that is still being written.
    return sink(chunk);
  };
  await pipeRange(handle, range, hashing, signal);
  // An entry that the trailer has no hash for fails here too, since `undefined` equals no digest.
  if (digest.digest("hex") !== pkg.digests.get(path)) {
    throw new BrandMigrationError("corrupt", `包损坏：${path} 的校验对不上`);
  }
}

/** A failure leaves no file. */
export async function extractTo(pkg: BrandPackage, path: string, dest: string, signal?: AbortSignal): Promise<void> {
  await mkdir(dirname(dest), { recursive: true, mode: 0o700 });
  try {
    // The file is closed on leaving this block, before the catch removes it. An existing file at
    // `dest` is emptied first, so a failure loses it as well.
    await using file = await open(dest, "w", 0o600);
    // On a file handle, writeFile goes on from the current position, so the pieces end up one
    // after the other.
    await readEntry(pkg, path, (chunk) => file.writeFile(chunk), signal);
  } catch (error) {
    await rm(dest, { force: true });
    throw error;
  }
}
