import { type Document, LineCounter, parseDocument, type YAMLError } from "yaml";

/** The document of a text, for reading and for editing. */
export function openDocument(text: string, file: string): Document.Parsed {
  const lines = new LineCounter();
  const document = parseDocument(text, { lineCounter: lines, prettyErrors: false });
  if (document.errors.length > 0) {
    const errors = document.errors.map((error) => describe(error, lines));
    throw new Error(`credentials-local: invalid document at ${file}: ${errors.join("; ")}`);
  }
  return document;
}

/** The value of a text. Nothing for an empty one. */
export function readYaml(text: string, file: string): unknown {
  const document = openDocument(text, file);
  try {
    return document.toJS();
  } catch {
    // The library's own message quotes the text.
    throw new Error(`credentials-local: invalid document at ${file}: an alias leads nowhere or to too much`);
  }
}

/** What follows a colon or a backslash in a message is quoted from the text, and so may be a secret. */
function describe({ message, pos: [offset] }: YAMLError, lines: LineCounter): string {
  const { line, col } = lines.linePos(offset);
  return `${message.replace(/\s*[:\\].*$/s, "")} (line ${line}, column ${col})`;
}
