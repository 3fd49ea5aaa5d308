import { StringDecoder } from "node:string_decoder";

/** Cuts a byte stream into lines at line feeds, and only there: JSON text may hold other characters that end lines. */
export class LineSplitter {
  private readonly decoder = new StringDecoder("utf8");
  private unfinished = "";

  /** The lines that this chunk completes. */
  *push(chunk: Buffer): Generator<string, void> {
    const text = this.decoder.write(chunk);
    let start = 0;
    for (let end = text.indexOf("\n"); end !== -1; end = text.indexOf("\n", start)) {
      const line = this.unfinished + text.slice(start, end);
      this.unfinished = "";
      start = end + 1;
      yield line;
    }
    this.unfinished += text.slice(start);
  }
}
