import { assertNonNegativeInteger } from "@quorvane-ai/kiv-util-timeout";
import { type Omission, omissionOf } from "./omission.ts";
import { trimLeadingPartialUtf8, trimTrailingPartialUtf8 } from "./utf8.ts";

/** Keeps the first and the last bytes of a text, as UTF-8. */
export interface HeadTailStrategy {
  kind: "headTail";
  headBytes: number;
  tailBytes: number;
}

export interface RetainedText {
  text: string;
  omittedBytes: Omission;
}

/** Bounds a text of any length: its memory is limited by the strategy, and no character is cut in two. */
export class TextRetainer {
  private readonly strategy: HeadTailStrategy;
  private readonly head: Buffer[] = [];
  private headBytes = 0;
  private tail: Buffer[] = [];
  private tailBytes = 0;
  private seenBytes = 0;
  /** The first half of a character that a push ended with. */
  private halfCharacter = "";

  constructor(strategy: HeadTailStrategy) {
    assertNonNegativeInteger("headBytes", strategy.headBytes);
    assertNonNegativeInteger("tailBytes", strategy.tailBytes);
    this.strategy = strategy;
  }

  push(text: string): void {
    const whole = this.halfCharacter + text;
    this.halfCharacter = /[\uD800-\uDBFF]$/.exec(whole)?.[0] ?? "";
    this.take(Buffer.from(this.halfCharacter === "" ? whole : whole.slice(0, -1)));
  }

  finish(): RetainedText {
    this.take(Buffer.from(this.halfCharacter));
    this.halfCharacter = "";
    this.dropOldTail();
    if (this.headBytes + this.tailBytes === this.seenBytes) {
      return { text: Buffer.concat([...this.head, ...this.tail]).toString(), omittedBytes: omissionOf(0) };
    }
    const head = trimTrailingPartialUtf8(Buffer.concat(this.head));
    const tail = trimLeadingPartialUtf8(Buffer.concat(this.tail));
    const kept = Buffer.concat([head, tail]);
    return { text: kept.toString(), omittedBytes: omissionOf(this.seenBytes - kept.length) };
  }

  private take(bytes: Buffer): void {
    this.seenBytes += bytes.length;
    const forHead = bytes.subarray(0, this.strategy.headBytes - this.headBytes);
    const forTail = bytes.subarray(forHead.length);
    if (forHead.length > 0) this.head.push(Buffer.from(forHead));
    this.headBytes += forHead.length;
    if (forTail.length > 0) this.tail.push(forTail);
    this.tailBytes += forTail.length;
    // Now and then rather than at every push, so that many small ones stay cheap.
    if (this.tailBytes > 2 * this.strategy.tailBytes + 65_536) this.dropOldTail();
  }

  private dropOldTail(): void {
    if (this.tailBytes <= this.strategy.tailBytes) return;
    const all = Buffer.concat(this.tail);
    this.tail = [Buffer.from(all.subarray(all.length - this.strategy.tailBytes))];
    this.tailBytes = this.strategy.tailBytes;
  }
}
