/*
 * Cuts a BIFF stream into records and reads values that run on from one record into its
 * continuations. `records` lists a substream, `piecesAt` gathers one record with those that
 * continue it, and `PieceReader` reads these pieces forwards as one run of bytes, as `readSst`
 * does for the shared strings.
 */
import { KnowledgeError } from "../knowledge-error.ts";

export interface BiffRecord {
  type: number;
  data: Buffer;
}

export const RECORD = {
  formula: 0x0006,
  eof: 0x000a,
  date1904: 0x0022,
  filePass: 0x002f,
  continue: 0x003c,
  boundSheet: 0x0085,
  mulRk: 0x00bd,
  cellStyle: 0x00e0,
  mergedCells: 0x00e5,
  sst: 0x00fc,
  labelSst: 0x00fd,
  number: 0x0203,
  label: 0x0204,
  boolErr: 0x0205,
  string: 0x0207,
  rk: 0x027e,
  format: 0x041e,
  bof: 0x0809,
} as const;

const MAX_RECORDS = 2_000_000;
const WIDE = 0x01;
const HAS_PHONETICS = 0x04;
const HAS_RUNS = 0x08;

/** Those of one substream, with its closing record. */
export function records(stream: Buffer, from: number): BiffRecord[] {
  const found: BiffRecord[] = [];
  // A header takes four bytes, two for the type and two for the data's length. With a length of 8
  // at byte 0, the data is bytes 4 to 11 and the next header is at 12.
  for (let at = from; at + 4 <= stream.length;) {
    const type = stream.readUInt16LE(at);
    const end = at + 4 + stream.readUInt16LE(at + 2);
    // A record that claims more bytes than are left ends the list without an error.
    if (end > stream.length) break;
    if (found.length >= MAX_RECORDS) throw new KnowledgeError("invalid_input", "记录太多");
    // The data is a view into the stream's memory, not a copy.
    found.push({ type, data: stream.subarray(at + 4, end) });
    if (type === RECORD.eof) break;
    at = end;
  }
  return found;
}

/** The data of the record at `index`, and of those that continue it. */
export function piecesAt(all: readonly BiffRecord[], index: number): Buffer[] {
  let end = index + 1;
  while (all[end]?.type === RECORD.continue) end++;
  return all.slice(index, end).map(({ data }) => data);
}

export function readSst(pieces: readonly Buffer[]): string[] {
  const reader = new PieceReader(pieces);
  // The first count is of all uses of the strings. The second, read next, is of the strings
  // stored.
  reader.skip(4);
  const strings: string[] = [];
  // The count comes from the file, so the loop also ends when the pieces run out. A string that
  // breaks off midway throws.
  for (let left = reader.number(4); left > 0 && reader.hasMore(); left--) strings.push(reader.string());
  return strings;
}

/** Reads on from one record into those that continue it. */
export class PieceReader {
  private readonly pieces: readonly Buffer[];
  private index = 0;
  private offset = 0;

  constructor(pieces: readonly Buffer[]) {
    this.pieces = pieces;
  }

  hasMore(): boolean {
    // Steps over used-up and empty pieces, and so moves the position.
    while (this.index < this.pieces.length && this.left() <= 0) [this.index, this.offset] = [this.index + 1, 0];
    return this.index < this.pieces.length;
  }

  number(bytes: number): number {
    let value = 0;
    // Goes byte by byte because a number may straddle two pieces. Multiplying instead of shifting
    // keeps large four-byte values positive. The bytes 0x34 0x12 give 52 + 18 * 256 = 4660.
    for (let place = 0; place < bytes; place++) value += this.take(1).readUInt8(0) * 256 ** place;
    return value;
  }

  skip(bytes: number): void {
    for (let left = bytes; left > 0;) left -= this.take(left).length;
  }

  /** `lengthBytes`: how wide its count of characters is. */
  string(lengthBytes = 2): string {
    const length = this.number(lengthBytes);
    const flags = this.number(1);
    // Both sizes stand before the characters, in this order, but what they measure comes after
    // them and is skipped at the end.
    const runs = flags & HAS_RUNS ? this.number(2) : 0;
    const phonetics = flags & HAS_PHONETICS ? this.number(4) : 0;
    let width = flags & WIDE ? 2 : 1;
    let text = "";
    // A used-up piece must be noticed before `take`, which would move on by itself and give the
    // width byte out as text. With 10 wide characters and 8 bytes left, 4 are read, then the new
    // width, then the other 6.
    while (text.length < length) {
      // Where characters go on in the next record, it first says anew how wide they are.
      if (this.left() === 0) width = this.number(1) & WIDE ? 2 : 1;
      else text += this.take((length - text.length) * width).toString(width === 2 ? "utf16le" : "latin1");
    }
    this.skip(runs * 4 + phonetics);
    return text;
  }

  private left(): number {
    return (this.pieces[this.index]?.length ?? 0) - this.offset;
  }

  /** No more than the current piece holds. */
  private take(most: number): Buffer {
    // Gives at least one byte when asked for any, or throws, so the loops that call it come to an
    // end.
    const taken = this.hasMore() && this.pieces[this.index]?.subarray(this.offset, this.offset + most);
    if (!taken) throw new KnowledgeError("invalid_input", "记录不完整");
    this.offset += taken.length;
    return taken;
  }
}
