import type { ReceivedText } from "./received-text.ts";
import { StringField } from "./string-field.ts";

/** A member that is a number, a literal, a list or a record. */
export class ValueField {
  readonly start: number;
  /** Just after its last character; absent until that has arrived. */
  end: number | undefined;

  constructor(start: number) {
    this.start = start;
  }
}

type Mode =
  | "object"
  | "first key"
  | "key"
  | "in key"
  | "colon"
  | "value"
  | "in string"
  | "in scalar"
  | "in nested"
  | "in nested string"
  | "comma"
  | "end";

/** Which punctuation may come between keys and values, and what it leads to. */
const PUNCTUATION: Partial<Record<Mode, Record<string, Mode>>> = {
  object: { "{": "first key" },
  "first key": { '"': "in key", "}": "end" },
  key: { '"': "in key" },
  colon: { ":": "value" },
  comma: { ",": "key", "}": "end" },
};

/** Finds where the members of a JSON object lie while its text is still arriving. Of the values it decodes nothing. */
export class FieldScanner {
  readonly fields = new Map<string, StringField | ValueField>();
  /** Whether the text stopped being an object. Nothing after the fault is looked at. */
  failed = false;

  private readonly received: ReceivedText;
  private scanned = 0;
  private mode: Mode = "object";
  /** Whether the piece before ended with a backslash that escapes what comes next. */
  private escapePending = false;
  private keyStart = 0;
  private key = "";
  private open: StringField | ValueField | undefined;
  /** The brackets that have to close before the open value ends. */
  private readonly closers: string[] = [];

  constructor(received: ReceivedText) {
    this.received = received;
  }

  /** Looks at what has arrived since the last call. */
  scan(): void {
    if (this.failed || this.scanned === this.received.size) return;
    for (const piece of this.received.pieces(this.scanned, this.received.size)) {
      for (let at = 0; at < piece.length;) {
        at = this.advance(piece, at);
        if (this.failed) return;
      }
      this.scanned += piece.length;
    }
  }

  /** Deals with what stands at an index of a piece and gives the index to go on from. */
  private advance(piece: string, at: number): number {
    switch (this.mode) {
      case "in key":
      case "in string":
      case "in nested string":
        return this.passString(piece, at);
      case "in nested":
        return this.passNested(piece, at);
      case "in scalar":
        return this.passScalar(piece, at);
      default:
        this.takeCharacter(piece.charAt(at), this.scanned + at);
        return at + 1;
    }
  }

  private takeCharacter(character: string, offset: number): void {
    if (" \t\n\r".includes(character)) return;
    if (this.mode === "value") {
      this.beginValue(character, offset);
      return;
    }
    const next = PUNCTUATION[this.mode]?.[character];
    if (next === undefined) this.failed = true;
    else this.mode = next;
    this.keyStart = offset + 1;
  }

  private beginValue(character: string, offset: number): void {
    if ("},:]".includes(character)) {
      this.failed = true;
      return;
    }
    if (character === '"') {
      this.open = new StringField(this.received, offset + 1);
      this.mode = "in string";
    } else {
      this.open = new ValueField(offset);
      this.mode = "in scalar";
      if (character === "{" || character === "[") this.openBracket(character);
    }
    this.fields.set(this.key, this.open);
  }

  private openBracket(bracket: string): void {
    this.closers.push(bracket === "{" ? "}" : "]");
    this.mode = "in nested";
  }

  private endValue(offset: number): void {
    if (this.open !== undefined) this.open.end = offset;
    this.mode = "comma";
  }

  private passNested(piece: string, at: number): number {
    const length = piece.slice(at).search(/["{}[\]]/);
    if (length === -1) return piece.length;
    const found = at + length;
    const character = piece.charAt(found);
    if (character === '"') this.mode = "in nested string";
    else if (character === "{" || character === "[") this.openBracket(character);
    else if (this.closers.pop() !== character) this.failed = true;
    else if (this.closers.length === 0) this.endValue(this.scanned + found + 1);
    return found + 1;
  }

  private passScalar(piece: string, at: number): number {
    const length = piece.slice(at).search(/[ \t\n\r,}]/);
    if (length === -1) return piece.length;
    this.endValue(this.scanned + at + length);
    return at + length;
  }

  private passString(piece: string, at: number): number {
    const quote = this.closingQuote(piece, at);
    const end = quote === -1 ? piece.length : quote;
    // A control character, most likely a line break: the quote that should have ended the key is missing.
    if (this.mode === "in key" && /[^ -\uffff]/.test(piece.slice(at, end))) this.failed = true;
    if (quote === -1) return end;
    if (this.mode === "in key") this.endKey(this.scanned + quote);
    else if (this.mode === "in string") this.endValue(this.scanned + quote);
    else this.mode = "in nested";
    return quote + 1;
  }

  private endKey(offset: number): void {
    const source = this.received.slice(this.keyStart, offset);
    this.mode = "colon";
    try {
      this.key = source.includes("\\") ? (JSON.parse(`"${source}"`) as string) : source;
    } catch {
      this.failed = true;
    }
  }

  /** The index of the quote that isn't escaped, or -1 when the piece ends first. Goes from quote to quote. */
  private closingQuote(piece: string, at: number): number {
    for (let from = at; ;) {
      const quote = piece.indexOf('"', from);
      const end = quote === -1 ? piece.length : quote;
      let backslashes = end;
      while (backslashes > from && piece[backslashes - 1] === "\\") backslashes -= 1;
      const escaped = ((end - backslashes) % 2 === 1) !== (backslashes === from && this.escapePending);
      this.escapePending = quote === -1 && escaped;
      if (quote === -1 || !escaped) return quote;
      from = quote + 1;
    }
  }
}
