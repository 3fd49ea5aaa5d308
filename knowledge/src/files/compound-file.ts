/*
 * Gets the workbook stream out of an OLE2 compound file. The header leads to the sector table and
 * the directory, the directory gives the stream's first sector, and the table links that to the
 * rest. A small stream goes through the same `readChain` once more, over a file built in memory
 * from the root's stream.
 */
import { KnowledgeError } from "../knowledge-error.ts";
import { bufferOf } from "./plain-text.ts";

/** The small file system in which a legacy workbook lies. */
export interface CompoundFile {
  bytes: Buffer;
  /** For each sector, the next one of its chain. */
  fat: readonly number[];
  sectorSize: number;
}

export const OLE2 = Buffer.from([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]);

const END_OF_CHAIN = 0xfffffffe;
const FREE = 0xffffffff;
const MAX_CHAIN = 1_000_000;
const HEADER_BYTES = 512;
const DIRECTORY_ENTRY_BYTES = 128;
const SMALL_SECTOR_BYTES = 64;
/** "Book" is its name in older versions, which are then refused for their version. */
const STREAM_NAMES = ["workbook", "book"];

/**
 * The sectors in reading order. With a table of [2, end, 1], a start at 0 gives 0, 2, 1. A start
 * that is itself an end or free mark gives none.
 */
export function chain(fat: readonly number[], start: number): number[] {
  const sectors = new Set<number>();
  for (let sector = start; sector !== END_OF_CHAIN && sector !== FREE; sector = fat[sector] ?? END_OF_CHAIN) {
    // A sector met twice would loop forever, and one outside the table has no next.
    if (sectors.has(sector) || sectors.size > MAX_CHAIN || sector >= fat.length) throw broken();
    sectors.add(sector);
  }
  return [...sectors];
}

export function readChain(file: CompoundFile, start: number, size?: number): Buffer {
  // The last sector is filled up beyond the stream's end, so `size` cuts the rest off. Without a
  // size, whole sectors are returned.
  return Buffer.concat(chain(file.fat, start).map((sector) => sectorOf(file, sector))).subarray(0, size);
}

export function workbookStream(bytes: Uint8Array): Buffer {
  const file = openCompoundFile(bufferOf(bytes));
  const entries = directoryOf(file);
  // Goes by wanted name first, so "workbook" wins over "book" wherever they stand in the
  // directory.
  const [stream] = STREAM_NAMES.flatMap((wanted) => entries.filter(({ name }) => name === wanted));
  const [root] = entries;
  if (!stream || !root) throw new KnowledgeError("invalid_input", "文件里没有工作簿");
  // The header's number at 56 is the size from which a stream has ordinary sectors of its own.
  if (stream.size >= file.bytes.readUInt32LE(56)) return readChain(file, stream.start, stream.size);

  // Small streams lie together in the root's, with a sector table of their own and no header sector.
  const small: CompoundFile = {
    bytes: Buffer.concat([Buffer.alloc(SMALL_SECTOR_BYTES), readChain(file, root.start, root.size)]),
    fat: numbersIn(readChain(file, file.bytes.readUInt32LE(60))),
    sectorSize: SMALL_SECTOR_BYTES,
  };
  // `sectorOf` leaves room for a header, so small sector 0 is looked for at byte 64, right after
  // the blank bytes put in front.
  return readChain(small, stream.start, stream.size);
}

function openCompoundFile(bytes: Buffer): CompoundFile {
  const isCompound = bytes.length >= HEADER_BYTES && bytes.subarray(0, OLE2.length).equals(OLE2);
  // The header holds a power of two: 9 gives 512 and 12 gives 4096.
  const sectorSize = isCompound ? 2 ** bytes.readUInt16LE(30) : 0;
  if (sectorSize !== 512 && sectorSize !== 4096) throw new KnowledgeError("invalid_input", "不是 .xls 文件");
  const file = { bytes, sectorSize };

  // The header lists the table's first sectors. Each further list ends with where the next one is.
  const tableSectors = numbersIn(bytes.subarray(76, HEADER_BYTES));
  // As many table sectors as the file's length can call for. At 512 bytes a sector holds 128
  // entries, so 1,000,000 bytes need 16. This also ends a looping run of lists, since each full
  // one adds 127.
  const needed = Math.ceil(bytes.length / sectorSize / (sectorSize / 4));
  for (let next = bytes.readUInt32LE(68); next < END_OF_CHAIN && tableSectors.length < needed;) {
    const list = numbersIn(sectorOf(file, next));
    if (list.length < sectorSize / 4) throw broken();
    // The link must come off, or it would be taken for a table sector.
    next = list.pop() ?? END_OF_CHAIN;
    tableSectors.push(...list);
  }
  // Free and end marks are the two highest numbers, so one comparison drops both.
  const used = tableSectors.slice(0, needed).filter((sector) => sector < END_OF_CHAIN);
  return { ...file, fat: used.flatMap((sector) => numbersIn(sectorOf(file, sector))) };
}

function directoryOf(file: CompoundFile): { name: string; start: number; size: number }[] {
  const directory = readChain(file, file.bytes.readUInt32LE(48));
  return Array.from({ length: Math.floor(directory.length / DIRECTORY_ENTRY_BYTES) }, (_, index) => {
    const entry = directory.subarray(index * DIRECTORY_ENTRY_BYTES);
    // A name is UTF-16 in a field of 64 bytes and ends at the first zero character.
    const [name = ""] = entry.toString("utf16le", 0, 64).split("\0");
    return { name: name.toLowerCase(), start: entry.readUInt32LE(116), size: entry.readUInt32LE(120) };
  });
}

function sectorOf({ bytes, sectorSize }: Omit<CompoundFile, "fat">, sector: number): Buffer {
  // Sector 0 comes after the header, so sector 2 of 512 bytes starts at 1536.
  const start = (sector + 1) * sectorSize;
  if (start >= bytes.length) throw broken();
  return bytes.subarray(start, start + sectorSize);
}

function numbersIn(bytes: Buffer): number[] {
  return Array.from({ length: Math.floor(bytes.length / 4) }, (_, index) => bytes.readUInt32LE(index * 4));
}

function broken(): KnowledgeError {
  return new KnowledgeError("invalid_input", "扇区链坏了");
}
