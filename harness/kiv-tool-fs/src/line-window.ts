export interface ShownLine {
  /** Counted from 1. */
  readonly number: number;
  readonly text: string;
}

export interface WindowLimits {
  /** The first line to show. */
  readonly offset: number;
  readonly limit: number;
  readonly maxLineLength: number;
  readonly maxBytes: number;
}

/** Picks the lines to show out of a text that arrives in pieces, and counts them all. */
export class LineWindow {
  readonly lines: ShownLine[] = [];
  totalLines = 0;
  /** Whether the byte budget left out lines that were wanted. */
  truncatedByBytes = false;

  private readonly limits: WindowLimits;
  private outputBytes = 0;
  /** The start of a line whose end hasn't come yet. One character too many tells that it is too long. */
  private open = "";
  private hasOpenLine = false;

  constructor(limits: WindowLimits) {
    this.limits = limits;
  }

  push(piece: string): void {
    let start = 0;
    for (let end = piece.indexOf("\n"); end !== -1; end = piece.indexOf("\n", start)) {
      this.extendLine(piece, start, end);
      this.endLine();
      start = end + 1;
    }
    if (start < piece.length) this.extendLine(piece, start, piece.length);
  }

  end(): void {
    if (this.hasOpenLine) this.endLine();
  }

  private extendLine(piece: string, start: number, end: number): void {
    this.hasOpenLine = true;
    if (!this.isWanted()) return;
    const room = this.limits.maxLineLength + 1 - this.open.length;
    this.open += piece.slice(start, Math.min(end, start + room));
  }

  private endLine(): void {
    const isWanted = this.isWanted();
    this.totalLines += 1;
    this.hasOpenLine = false;
    if (!isWanted) return;
    const text = shorten(this.open.replace(/\r$/, ""), this.limits.maxLineLength);
    this.open = "";
    const bytes = Buffer.byteLength(text) + (this.lines.length > 0 ? 1 : 0);
    this.truncatedByBytes = this.outputBytes + bytes > this.limits.maxBytes;
    if (this.truncatedByBytes) return;
    this.outputBytes += bytes;
    this.lines.push({ number: this.totalLines, text });
  }

  /** Whether the line that is arriving is one to show. */
  private isWanted(): boolean {
    const { offset, limit } = this.limits;
    return !this.truncatedByBytes && this.lines.length < limit && this.totalLines + 1 >= offset;
  }
}

function shorten(line: string, maxLength: number): string {
  if (line.length <= maxLength) return line;
  // Half of a character that takes two units is none.
  const start = line.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, "");
  return `${start}… (line shortened to ${maxLength} characters)`;
}
