const ESCAPES: Record<string, string> = { b: "\b", f: "\f", n: "\n", r: "\r", t: "\t", '"': '"', "\\": "\\", "/": "/" };

/** The length of the longest way to write one character. */
export const LONGEST_ESCAPE = "\\u0000".length;

/**
 * Decodes what stands between the quotes of a JSON string, up to `limit` characters. It stops before an escape that is
 * incomplete or means nothing, so the text may end anywhere. Control characters that JSON forbids are taken as they are.
 */
export function decodeSource(source: string, limit: number): { text: string; consumed: number } {
  let text = "";
  let at = 0;
  while (at < source.length && text.length < limit) {
    const backslash = source.indexOf("\\", at);
    if (backslash !== at) {
      const end = Math.min(backslash === -1 ? source.length : backslash, at + limit - text.length);
      text += source.slice(at, end);
      at = end;
      continue;
    }
    const unit = source.charAt(at + 1);
    const character = unit === "u" ? characterOf(source.slice(at + 2, at + LONGEST_ESCAPE)) : ESCAPES[unit];
    if (character === undefined) break;
    text += character;
    at += unit === "u" ? LONGEST_ESCAPE : 2;
  }
  return { text, consumed: at };
}

function characterOf(digits: string): string | undefined {
  return /^[0-9a-f]{4}$/i.test(digits) ? String.fromCharCode(parseInt(digits, 16)) : undefined;
}

/** Whether a source that `decodeSource` stopped at could still become an escape when more arrives. */
export function isIncompleteEscape(source: string): boolean {
  return /^\\(?:u[0-9a-f]{0,3})?$/i.test(source);
}
