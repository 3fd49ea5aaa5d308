import { constants, zstdCompressSync, zstdDecompressSync } from "node:zlib";

const MAGIC = 0xfd2fb528;
const MAGIC_LENGTH = 4;
const MAGIC_BYTES = Buffer.from([0x28, 0xb5, 0x2f, 0xfd]);
const LONGEST_FRAME_HEADER = 18;
const BLOCK_HEADER_LENGTH = 3;
const CHECKSUM_FLAG = 0b100;
const CHECKSUM_LENGTH = 4;
const DICTIONARY_ID_LENGTHS = [0, 1, 2, 4] as const;
const CONTENT_SIZE_LENGTHS = [0, 2, 4, 8] as const;
const RLE_BLOCK = 1;
const RESERVED_BLOCK = 3;

/**
 * The end of the Zstandard frame (RFC 8878) that starts at an offset, and nothing if the bytes end before it does. Only
 * the lengths are read: whether the frame is sound shows when it is decompressed.
 */
export function zstdFrameEnd(bytes: Buffer, start: number): number | undefined {
  const descriptorAt = start + MAGIC_LENGTH;
  if (bytes.length <= descriptorAt) return undefined;
  if (bytes.readUInt32LE(start) !== MAGIC) throw new Error(`no Zstandard frame at byte ${start}`);

  const descriptor = bytes.readUInt8(descriptorAt);
  const isSingleSegment = (descriptor & 0b10_0000) !== 0;
  const contentSizeFlag = descriptor >> 6;
  const windowLength = isSingleSegment ? 0 : 1;
  const dictionaryIdLength = DICTIONARY_ID_LENGTHS[descriptor & 0b11] ?? 0;
  const contentSizeLength = contentSizeFlag === 0 && isSingleSegment ? 1 : (CONTENT_SIZE_LENGTHS[contentSizeFlag] ?? 0);

  let at = descriptorAt + 1 + windowLength + dictionaryIdLength + contentSizeLength;
  for (let isLast = false; !isLast;) {
    if (bytes.length < at + BLOCK_HEADER_LENGTH) return undefined;
    const block = bytes.readUIntLE(at, BLOCK_HEADER_LENGTH);
    const type = (block >> 1) & 0b11;
    if (type === RESERVED_BLOCK) throw new Error(`invalid Zstandard block at byte ${at}`);
    isLast = (block & 1) === 1;
    at += BLOCK_HEADER_LENGTH + (type === RLE_BLOCK ? 1 : block >> 3);
  }
  const end = at + ((descriptor & CHECKSUM_FLAG) !== 0 ? CHECKSUM_LENGTH : 0);
  return end <= bytes.length ? end : undefined;
}

/** The ends of all whole frames. Only a torn last frame may follow them. */
export function zstdFrameEnds(bytes: Buffer): number[] {
  const ends: number[] = [];
  for (let end = zstdFrameEnd(bytes, 0); end !== undefined; end = zstdFrameEnd(bytes, end)) ends.push(end);
  // A damaged length makes a frame look torn. Cutting it off would take all later frames along.
  const torn = ends.at(-1) ?? 0;
  for (let at = bytes.indexOf(MAGIC_BYTES, torn + 1); at !== -1; at = bytes.indexOf(MAGIC_BYTES, at + 1)) {
    if (isIntactFrame(bytes, at))
      throw new Error(`the frame at byte ${torn} is damaged; an intact one follows at ${at}`);
  }
  if (hasFlippedHeaderBit(bytes.subarray(torn))) throw new Error(`the frame at byte ${torn} is whole, but damaged`);
  return ends;
}

/**
 * Whether a frame that looks torn passes its checksum once a bit of its headers is flipped back. No torn frame does. The
 * headers of later blocks, which only frames of more than 128 KB of text have, aren't tried.
 */
function hasFlippedHeaderBit(tail: Buffer): boolean {
  const frame = Buffer.from(tail);
  for (let at = MAGIC_LENGTH; at < Math.min(frame.length, LONGEST_FRAME_HEADER + BLOCK_HEADER_LENGTH); at += 1) {
    for (let bit = 0; bit < 8; bit += 1) {
      frame[at] = tail.readUInt8(at) ^ (1 << bit);
      if ((frame.readUInt8(MAGIC_LENGTH) & CHECKSUM_FLAG) !== 0 && isIntactFrame(frame, 0)) return true;
    }
    frame[at] = tail.readUInt8(at);
  }
  return false;
}

function isIntactFrame(bytes: Buffer, start: number): boolean {
  try {
    const end = zstdFrameEnd(bytes, start);
    return end !== undefined && decompressFrame(bytes, start, end).length > 0;
  } catch {
    // Callers only guess that a frame starts here: compressed data can hold the magic number by chance.
    return false;
  }
}

/** One frame, with a checksum: without one, a flipped bit can decompress to another text. */
export function compressFrame(text: Buffer): Buffer {
  return zstdCompressSync(text, { params: { [constants.ZSTD_c_checksumFlag]: 1 } });
}

/** The text of one whole frame. */
export function decompressFrame(bytes: Buffer, start: number, end: number): Buffer {
  try {
    return zstdDecompressSync(bytes.subarray(start, end));
  } catch (cause) {
    throw new Error(`corrupt Zstandard session log: frame at byte ${start} failed validation`, { cause });
  }
}
