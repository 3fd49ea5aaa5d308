/*
 * Lists the entries of a zip archive held in memory and inflates each one only when it is read.
 * The end record leads to the central directory, whose headers supply the method, the CRC and the
 * stored size; an entry's local header serves only to find where its data begins. All entries from
 * one call share what is left of the total limit, so whether a read succeeds can depend on the
 * reads before it.
 */
import { crc32, inflateRawSync } from "node:zlib";
import { KnowledgeError } from "../knowledge-error.ts";
import { bufferOf, decodeText } from "./plain-text.ts";

export interface PackFile {
  /** Relative, with forward slashes. */
  path: string;
  content: string;
}

export interface ZipEntry {
  path: string;
  /** Inflates it, checks it, and counts it against the archive's limits. */
  read(): Buffer;
}

/** Of inflated bytes. The sizes that an archive declares count for nothing. */
export interface ZipLimits {
  entryBytes: number;
  totalBytes: number;
}

const MEGABYTE = 1024 * 1024;
const TEXT_LIMITS: ZipLimits = { entryBytes: 8 * MEGABYTE, totalBytes: 32 * MEGABYTE };

const END_SIGNATURE = Buffer.from([0x50, 0x4b, 0x05, 0x06]);
const END_BYTES = 22;
/**
 * The archive's comment has a 16-bit length, which bounds how far from the end the end record can
 * lie.
 */
const MAX_COMMENT_BYTES = 0xffff;
const CENTRAL_SIGNATURE = 0x02014b50;
const CENTRAL_BYTES = 46;
const LOCAL_BYTES = 30;
const DEFLATE = 8;

/** All files as text. One unsafe name fails the archive before anything is inflated. */
export function unzipFiles(bytes: Uint8Array): PackFile[] {
  return zipEntries(bytes, TEXT_LIMITS).map((entry) => ({ path: entry.path, content: decodeText(entry.read()) }));
}

/** In the order of the central directory. */
export function zipEntries(bytes: Uint8Array, limits: ZipLimits): ZipEntry[] {
  const zip = bufferOf(bytes);
  const end = findEocd(zip);
  const entries: ZipEntry[] = [];
  let room = limits.totalBytes;

  function read(path: string, header: Buffer): Buffer {
    // With 8 MB allowed for an entry but 5 MB left in total, the cap is 5 MB.
    const cap = Math.min(limits.entryBytes, room);
    const stored = storedBytes(zip, path, header);
    const content = header.readUInt16LE(10) === DEFLATE ? inflate(path, stored, cap) : stored;
    // Entries can share one long stream that inflates to nothing.
    const size = Math.max(content.length, stored.length);
    if (size > cap) throw tooLarge(path);
    if (crc32(content) !== header.readUInt32LE(16)) throw invalid(`${path} 的 CRC 对不上`);
    // Charged only once all checks have passed, and again whenever the same entry is read again.
    room -= size;
    return content;
  }

  // The end record holds the directory's offset at byte 16 and its number of entries at byte 10.
  let cursor = zip.readUInt32LE(end + 16);
  for (let left = zip.readUInt16LE(end + 10); left > 0; left--) {
    // `subarray` shortens a range that runs past the end instead of throwing, hence the check of
    // the length.
    const header = zip.subarray(cursor, cursor + CENTRAL_BYTES);
    if (header.length < CENTRAL_BYTES || header.readUInt32LE(0) !== CENTRAL_SIGNATURE)
      throw invalid("zip 中央目录坏了");
    const nameEnd = cursor + CENTRAL_BYTES + header.readUInt16LE(28);
    const path = safeZipPath(decodeText(zip.subarray(cursor + CENTRAL_BYTES, nameEnd)));
    // Behind the name come an extra field and a comment, both of variable length. The cursor
    // passes them even when the entry is then left out.
    cursor = nameEnd + header.readUInt16LE(30) + header.readUInt16LE(32);
    if (cursor > zip.length) throw invalid("zip 中央目录坏了");
    if (path !== undefined) entries.push({ path, read: () => read(path, header) });
  }
  return entries;
}

/** Nothing for a folder, and for what an archiver adds by itself. */
export function safeZipPath(name: string): string | undefined {
  // Backslashes go first, so that the checks below deal with one separator only.
  const path = name.replaceAll("\\", "/");
  if (path === "" || path.endsWith("/")) return undefined;
  if (/^(?:\/|[a-z]:)/i.test(path)) throw invalid(`包里有绝对路径：${name}`);
  const segments = path.split("/");
  // Only a whole segment counts: "a..b.txt" is a valid name.
  if (segments.includes("..")) throw invalid(`包里有路径穿越：${name}`);
  return path.startsWith("__MACOSX/") || segments.at(-1) === ".DS_Store" ? undefined : path;
}

function findEocd(zip: Buffer): number {
  const last = zip.length - END_BYTES;
  // The search runs backwards from the last place where a complete end record would fit.
  const at = last < 0 ? -1 : zip.lastIndexOf(END_SIGNATURE, last);
  if (at < 0 || last - at > MAX_COMMENT_BYTES) throw invalid("这不是一个 zip 包，或者它不完整");
  return at;
}

function storedBytes(zip: Buffer, path: string, header: Buffer): Buffer {
  const local = header.readUInt32LE(42);
  if (local + LOCAL_BYTES > zip.length) throw invalid(`${path} 不在包里，包不完整`);
  // The lengths of name and extra field are taken from the local header, because its extra field
  // may differ from the central one.
  const start = local + LOCAL_BYTES + zip.readUInt16LE(local + 26) + zip.readUInt16LE(local + 28);
  const end = start + header.readUInt32LE(20);
  if (end > zip.length) throw invalid(`${path} 不在包里，包不完整`);
  return zip.subarray(start, end);
}

function inflate(path: string, stored: Buffer, cap: number): Buffer {
  try {
    // An output of exactly one byte over the cap still comes back and is refused by `read`; a
    // longer one throws a RangeError. The extra byte also keeps the option at 1 when no room is
    // left, the least that zlib accepts.
    return inflateRawSync(stored, { maxOutputLength: cap + 1 });
  } catch (error) {
    throw error instanceof RangeError ? tooLarge(path) : invalid(`${path} 解不开，包坏了`);
  }
}

function tooLarge(path: string): KnowledgeError {
  return invalid(`包解开以后太大了，收不了：${path}`);
}

function invalid(message: string): KnowledgeError {
  return new KnowledgeError("invalid_input", message);
}
