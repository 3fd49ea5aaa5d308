import { SESSION_FORMAT_VERSION } from "@quorvane-ai/kiv-session";
import {
  SessionFormatError,
  type SessionFormatCodec,
  type SessionFormatDecoder,
  type SessionFormatOutput,
} from "@quorvane-ai/kiv-session-format";
import { decodeHeader, type RestoredHeader } from "./header-line.ts";
import { assertV4RowAdmission } from "./row-admission.ts";
import { decodeRow } from "./row.ts";

class V4Decoder implements SessionFormatDecoder {
  readonly header: RestoredHeader;
  readonly headerInheritedEventCount?: number;
  private rows = 0;
  /** The seq of the latest mark that ends an inherited prefix. Earlier ones were inherited themselves. */
  private endOfSeed: number | undefined;

  constructor(header: RestoredHeader) {
    this.header = header;
    if (!header.isSeeded) this.headerInheritedEventCount = 0;
  }

  decodeRow(row: unknown, output: SessionFormatOutput): void {
    const event = decodeRow(row, this.rows);
    assertV4RowAdmission(event);
    if (event.type === "session/end-seed") this.endOfSeed = event.seq;
    this.rows += 1;
    output.emitEvent(event);
  }

  finish(): number {
    if (!this.header.isSeeded) return 0;
    if (this.endOfSeed === undefined) throw new SessionFormatError("seeded format v4 Session has no session/end-seed");
    return this.endOfSeed;
  }
}

/** Version 4 writes whole rows and nothing that could be guessed, so there is nothing to forgive in a damaged log. */
export const v4Codec: SessionFormatCodec<RestoredHeader> = {
  version: SESSION_FORMAT_VERSION,
  decodeHeader,
  createDecoder: (header) => new V4Decoder(decodeHeader(header)),
};
