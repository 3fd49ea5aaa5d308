import { randomUUID } from "node:crypto";
import { closeSync, mkdirSync, openSync, rmSync, writeSync } from "node:fs";
import { join } from "node:path";

/**
 * A file with the whole output of a process, for reading after the process has ended. Writes are synchronous: output
 * can't pile up in memory, and the file is complete whenever its path is given out.
 */
export class SpillFile {
  readonly path: string;
  private readonly descriptor: number;
  private open = true;

  constructor(directory: string, label: string) {
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    this.path = join(directory, `${randomUUID()}-${label}`);
    this.descriptor = openSync(this.path, "wx", 0o600);
  }

  write(bytes: Uint8Array): void {
    for (let written = 0; written < bytes.length;) written += writeSync(this.descriptor, bytes, written);
  }

  close(): void {
    if (!this.open) return;
    this.open = false;
    closeSync(this.descriptor);
  }

  /** Never fails: what can't be removed now goes with the old files. */
  remove(): void {
    try {
      this.close();
      rmSync(this.path, { force: true });
    } catch {
      // As said above.
    }
  }
}
