/*
 * Collects a stream in memory as a tail of its latest bytes and, if the collection asks for it,
 * spills the whole output to a file once it outgrows that tail. Readers page through it by byte
 * offsets counted from the start of the stream. A spill that fails or grows too large is dropped,
 * while collecting in memory goes on.
 */
import { trimLeadingPartialUtf8, trimTrailingPartialUtf8 } from "@quorvane-ai/kiv-output-retention";
import type { CollectedOutput, OutputCollection, OutputPage } from "@quorvane-ai/kiv-subprocess";
import type { Readable } from "node:stream";
import { ByteTail } from "./byte-tail.ts";
import type { SpillFile } from "./spill-file.ts";
import type { Spills } from "./spills.ts";

/**
 * Keeps a byte order mark as a character; otherwise a page that happens to start with one would
 * lose it.
 */
const utf8 = new TextDecoder("utf-8", { ignoreBOM: true });

export class OutputCollector implements CollectedOutput {
  private readonly source: Readable;
  private readonly label: string;
  private readonly collection: OutputCollection;
  private readonly spills: Spills;
  private readonly tail: ByteTail;
  private seen = 0;
  private spill: SpillFile | undefined;
  private spillable: boolean;

  constructor(source: Readable, label: string, collection: OutputCollection, spills: Spills) {
    this.source = source;
    this.label = label;
    this.collection = collection;
    this.spills = spills;
    this.spillable = collection.spill !== undefined;
    this.tail = new ByteTail(collection.maxBytes);
    source.on("data", (chunk: Buffer) => this.take(chunk));
    source.once("close", () => this.finishSpill());
  }

  readFrom(offset: number): OutputPage {
    const { bytes } = this.tail;
    // With 100 bytes seen and 40 kept, this is 60: offset 70 reads from index 10 of the tail,
    // while offset 50 is lossy and gets all that is kept.
    const firstKept = this.seen - bytes.length;
    const lossy = offset < firstKept;
    const wanted = lossy ? trimLeadingPartialUtf8(bytes) : bytes.subarray(offset - firstKept);
    const ended = this.source.readableEnded || this.source.destroyed;
    // A character cut off at the end is held back while more may come, and `nextOffset` points to
    // its first byte.
    const whole = ended ? wanted : trimTrailingPartialUtf8(wanted);
    return {
      text: utf8.decode(whole),
      nextOffset: this.seen - (wanted.length - whole.length),
      lossy,
      ...(this.spill && { spillPath: this.spill.path }),
    };
  }

  /** Stops listening to whoever still holds the other end. */
  close(): void {
    this.source.destroy();
  }

  private take(chunk: Buffer): void {
    this.seen += chunk.length;
    // Must run before the append, while the tail still lacks this chunk. With a limit of 10, 8
    // bytes seen and 5 arriving, the file gets the 8 from the tail, then the 5.
    if (this.spillable && this.seen > this.collection.maxBytes) this.spillOver(chunk);
    this.tail.append(chunk);
  }

  private spillOver(chunk: Buffer): void {
    if (this.seen > (this.collection.spill?.maxBytes ?? 0)) {
      // A file that lacks the end would pass for the whole output.
      this.dropSpill();
      return;
    }
    this.guardSpill(() => {
      if (!this.spill) {
        this.spill = this.spills.create(this.label);
        this.spill.write(this.tail.bytes);
      }
      this.spill.write(chunk);
    });
  }

  private finishSpill(): void {
    this.guardSpill(() => this.spill?.close());
  }

  private guardSpill(step: () => void): void {
    try {
      step();
    } catch (error) {
      // Also clears `spillable`, so later chunks don't start a new file that would lack the
      // beginning.
      this.dropSpill();
      this.spills.onFailure(error, this.label);
    }
  }

  private dropSpill(): void {
    this.spillable = false;
    this.spill?.remove();
    this.spill = undefined;
  }
}
