import { constants, fstatSync } from "node:fs";
import { open } from "node:fs/promises";
import { type SessionEvent, type SessionId, SessionOwnershipLostError } from "@quorvane-ai/kiv-session";
import type { Compression } from "./generation-name.ts";
import { encodeEvents } from "./log-text.ts";
import { undoAndFail } from "./undo.ts";

/** Never makes a file: without its header line, a log is none. */
const APPEND = constants.O_WRONLY | constants.O_APPEND;

export interface LogFileParts {
  readonly id: SessionId;
  readonly path: string;
  readonly compression: Compression;
  /** How much of the file is good. */
  readonly soundBytes: number;
  /** There may be more in the file: what a write has left that didn't succeed. */
  readonly hasLeftovers: boolean;
}

/** The end of a log, at which its one writer works. */
export class LogFile {
  private readonly id: SessionId;
  private readonly path: string;
  private readonly compression: Compression;
  private size: number;
  private hasLeftovers: boolean;

  constructor({ id, path, compression, soundBytes, hasLeftovers }: LogFileParts) {
    this.id = id;
    this.path = path;
    this.compression = compression;
    this.size = soundBytes;
    this.hasLeftovers = hasLeftovers;
  }

  /** Adds events for good. When it fails, the log is as it was: at once, or at the latest when the next ones come. */
  async appendLines(events: readonly SessionEvent[]): Promise<void> {
    if (this.hasLeftovers) await this.cutLeftovers();
    try {
      await this.write(encodeEvents(events, this.compression));
    } catch (error) {
      if (!this.hasLeftovers) throw error;
      await undoAndFail(error, () => this.cutLeftovers(), `failed to roll back append to "${this.path}"`);
    }
  }

  private async write(content: Buffer): Promise<void> {
    const file = await open(this.path, APPEND);
    try {
      // The system has the size of an open file at hand: asking another thread would take longer.
      if (fstatSync(file.fd).size !== this.size) throw new SessionOwnershipLostError(this.id);
      this.hasLeftovers = true;
      await file.writeFile(content);
      await file.sync();
      this.hasLeftovers = false;
      this.size += content.length;
    } finally {
      // What was synced stays, however the closing goes.
      await file.close().catch(() => undefined);
    }
  }

  private async cutLeftovers(): Promise<void> {
    const file = await open(this.path, "r+");
    try {
      // Cutting a shorter file would fill it up with zeros.
      if ((await file.stat()).size < this.size) throw new SessionOwnershipLostError(this.id);
      await file.truncate(this.size);
    } finally {
      await file.close();
    }
    this.hasLeftovers = false;
  }
}
