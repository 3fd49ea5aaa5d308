/** Keeps the last bytes of a stream in one piece of memory, at most twice as large as the limit. */
export class ByteTail {
  private readonly limit: number;
  private memory = Buffer.alloc(0);
  private start = 0;
  private end = 0;

  constructor(limit: number) {
    this.limit = Math.floor(limit);
  }

  /** A view that is valid until the next `append`. */
  get bytes(): Buffer {
    return this.memory.subarray(this.start, this.end);
  }

  append(chunk: Buffer): void {
    const added = chunk.subarray(Math.max(0, chunk.length - this.limit));
    if (this.end + added.length > this.memory.length) this.makeRoom(added.length);
    this.memory.set(added, this.end);
    this.end += added.length;
    this.start = Math.max(this.start, this.end - this.limit);
  }

  private makeRoom(size: number): void {
    const kept = this.bytes;
    const capacity = Math.min(2 * this.limit, 2 * (kept.length + size));
    const memory = capacity > this.memory.length ? Buffer.allocUnsafeSlow(capacity) : this.memory;
    memory.set(kept);
    this.memory = memory;
    this.start = 0;
    this.end = kept.length;
  }
}
