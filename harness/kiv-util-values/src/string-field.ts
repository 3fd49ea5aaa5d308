import { decodeSource, isIncompleteEscape, LONGEST_ESCAPE } from "./json-string-source.ts";
import type { ReceivedText } from "./received-text.ts";

/** How far the content of a string has been decoded, and what came of it. */
interface Reading {
  offset: number;
  length: number;
  text: string;
}

/** A member that is a string, readable while it is still arriving. Each reading goes on from where it stopped. */
export class StringField {
  /** Where its closing quote stands; absent until that has arrived. */
  end: number | undefined;

  private readonly received: ReceivedText;
  private readonly start: number;
  /** Where an escape stands that means nothing. Neither it nor what follows is ever decoded. */
  private brokenAt = Infinity;
  private readonly counted: Reading;
  private readonly whole: Reading;
  private readonly prefixes = new Map<number, Reading>();

  constructor(received: ReceivedText, start: number) {
    this.received = received;
    this.start = start;
    this.counted = { offset: start, length: 0, text: "" };
    this.whole = { offset: start, length: 0, text: "" };
  }

  text(): string {
    if (this.whole.offset === this.start && this.end !== undefined) this.decodeAtOnce(this.end);
    this.whole.text += this.readOn(this.whole, Infinity);
    return this.whole.text;
  }

  /** The length so far. Counting stops at `limit`, but a text that has been read whole answers with its own length. */
  length(limit: number): number {
    if (this.whole.offset === this.end) return this.whole.length;
    this.readOn(this.counted, limit);
    return this.counted.length;
  }

  prefix(maxLength: number): string {
    const reading = this.prefixes.get(maxLength) ?? { offset: this.start, length: 0, text: "" };
    this.prefixes.set(maxLength, reading);
    reading.text += this.readOn(reading, maxLength);
    return reading.text;
  }

  /** For a complete string the platform's own decoder is faster. */
  private decodeAtOnce(end: number): void {
    const source = this.received.slice(this.start, end);
    if (!source.includes("\\")) return;
    try {
      const text = JSON.parse(`"${source}"`) as string;
      Object.assign(this.whole, { offset: end, length: text.length, text });
    } catch {
      // There is a fault in it: reading on decodes what stands before.
    }
  }

  /** Moves a reading forward, to at most `limit` characters in all, and gives the text that it passed. */
  private readOn(reading: Reading, limit: number): string {
    const end = Math.min(this.end ?? this.received.size, this.brokenAt);
    const missing = limit - reading.length;
    if (reading.offset >= end || missing <= 0) return "";
    const source = this.received.slice(reading.offset, Math.min(end, reading.offset + missing * LONGEST_ESCAPE));
    const { text, consumed } = decodeSource(source, missing);
    reading.offset += consumed;
    reading.length += text.length;
    if (text.length < missing && consumed < source.length && !isIncompleteEscape(source.slice(consumed))) {
      this.brokenAt = reading.offset;
    }
    return text;
  }
}
