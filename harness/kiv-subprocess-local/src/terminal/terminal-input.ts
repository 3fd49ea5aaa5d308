import { sleep } from "@quorvane-ai/kiv-util-values";
import { writeSync } from "node:fs";

const RETRY_MS = 5;

/**
 * The input of a terminal, written in order. A terminal takes a few thousand bytes until somebody reads them. The
 * runtime's own stream would have the whole harness wait for that, also when the program waits for the harness to read.
 */
export class TerminalInput {
  private readonly descriptor: number;
  private readonly waiting: Buffer[] = [];
  private isClosed = false;

  constructor(descriptor: number) {
    this.descriptor = descriptor;
  }

  write(data: string | Uint8Array): void {
    if (this.isClosed) return;
    this.waiting.push(Buffer.from(data));
    if (this.waiting.length === 1) void this.empty();
  }

  /** From now on the descriptor may be another file's. */
  close(): void {
    this.isClosed = true;
  }

  private async empty(): Promise<void> {
    for (let [next] = this.waiting; next && !this.isClosed; [next] = this.waiting) {
      const rest = next.subarray(this.tryWrite(next));
      if (rest.length > 0) {
        this.waiting[0] = rest;
        await sleep(RETRY_MS);
      } else this.waiting.shift();
    }
  }

  private tryWrite(bytes: Buffer): number {
    try {
      return writeSync(this.descriptor, bytes);
    } catch {
      // It is full, or about to be closed.
      return 0;
    }
  }
}
