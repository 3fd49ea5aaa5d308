import type { JobChunk } from "@quorvane-ai/kiv-jobs";
import { trimLeadingPartialUtf8 } from "@quorvane-ai/kiv-output-retention";

export type ChunkMarks = Pick<JobChunk, "channel" | "gapBefore">;

/** The end of a stream of text. Offsets count UTF-8 bytes from the stream's start. */
export class OutputRing {
  total = 0;
  private readonly chunks: JobChunk[] = [];

  get earliest(): number {
    return this.chunks[0]?.at ?? this.total;
  }

  append(text: string, marks: ChunkMarks): void {
    this.chunks.push({ text, at: this.total, ...marks });
    this.total += Buffer.byteLength(text);
  }

  /** `offset` is a `total` of earlier, so it never lies inside a chunk. */
  readFrom(offset: number): { readonly chunks: JobChunk[]; readonly lossy: boolean } {
    return { chunks: this.chunks.filter(({ at }) => at >= offset), lossy: offset < this.earliest };
  }

  /** Drops the oldest bytes beyond a limit, and never half a character. */
  trim(limit: number): void {
    const cut = this.total - limit;
    for (let first = this.chunks[0]; first && first.at < cut; first = this.chunks[0]) {
      const bytes = Buffer.from(first.text);
      const rest = Buffer.from(trimLeadingPartialUtf8(bytes.subarray(cut - first.at)));
      if (rest.length === 0) this.chunks.shift();
      else this.chunks[0] = { ...first, text: rest.toString(), at: first.at + bytes.length - rest.length };
    }
  }
}
