import { FsError, type FsErrorCode } from "@quorvane-ai/kiv-fs";

/** How far into a file a zero byte makes it binary for readers. */
export const BINARY_SAMPLE_BYTES = 8192;

export function binaryFile(verb: string, displayPath: string): FsError {
  return new FsError(`cannot ${verb} "${displayPath}": binary file`, "FS_NOT_TEXT");
}

/** Decodes one file. Bytes that are no UTF-8 refuse it; a byte-order mark isn't part of the text. */
export class StrictDecoder {
  private readonly decoder = new TextDecoder("utf-8", { fatal: true });
  private readonly verb: string;
  private readonly displayPath: string;

  constructor(verb: string, displayPath: string) {
    this.verb = verb;
    this.displayPath = displayPath;
  }

  /** The text of the next bytes. A character that they leave unfinished comes with the bytes after them. */
  push(bytes: Uint8Array): string {
    return this.decode(bytes, true);
  }

  /** The text of the last bytes, when there are any left. */
  end(bytes?: Uint8Array): string {
    return this.decode(bytes, false);
  }

  private decode(bytes: Uint8Array | undefined, stream: boolean): string {
    try {
      return this.decoder.decode(bytes, { stream });
    } catch (error) {
      const refuse = (reason: string, code: FsErrorCode): FsError =>
        new FsError(`cannot ${this.verb} "${this.displayPath}": ${reason}`, code, { cause: error });
      const { code } = error as NodeJS.ErrnoException;
      if (code === "ERR_ENCODING_INVALID_ENCODED_DATA") throw refuse("not valid UTF-8 text", "FS_NOT_TEXT");
      if (code === "ERR_STRING_TOO_LONG") throw refuse("too large to be taken as a whole", "FS_TOO_LARGE");
      throw error;
    }
  }
}
