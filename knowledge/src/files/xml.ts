/** Names come without their namespace prefix. An empty element gives an "open" and a "close". */
export type XmlToken =
  | { kind: "open"; name: string; attributes: ReadonlyMap<string, string> }
  | { kind: "close"; name: string }
  | { kind: "text"; text: string };

/**
 * In a Map, a name such as "constructor" finds nothing instead of an inherited property.
 */
const ENTITY = new Map(Object.entries({ amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" }));
const LAST_CODE_POINT = 0x10ffff;

/**
 * Both patterns are sticky: they match only at `lastIndex`, which has to be set before a tag is
 * read, as they are shared by all calls.
 */
const TAG_NAME = /<(\/?)([^\s<>/]+)/y;
const ATTRIBUTE = /\s+([^\s<>=/]+)\s*=\s*(?:"([^"<]*)"|'([^'<]*)')/y;
const CDATA = "<![CDATA[";

export function xmlUnescape(text: string): string {
  return text.replace(/&(#x[\da-f]+|#\d+|[a-z]+);/gi, (reference, name: string) => {
    // An unknown name stays in the text as written. The lookup minds case, though the pattern
    // doesn't.
    if (!name.startsWith("#")) return ENTITY.get(name) ?? reference;
    const code = /^#x/i.test(name) ? Number.parseInt(name.slice(2), 16) : Number(name.slice(1));
    // `String.fromCodePoint` throws beyond this range, so such a reference gives nothing.
    return code > 0 && code <= LAST_CODE_POINT ? String.fromCodePoint(code) : "";
  });
}

/** One pass, without a tree. A document's own entities are never expanded. */
export function* xmlTokens(xml: string): Generator<XmlToken> {
  const past = (end: string, from: number) => {
    const found = xml.indexOf(end, from);
    // A missing end counts as the end of the text, so the loop finishes on a truncated document.
    return found < 0 ? xml.length : found + end.length;
  };
  for (let at = 0; at < xml.length;) {
    const start = xml.indexOf("<", at);
    if (start < 0) return;
    if (start > at) yield { kind: "text", text: xmlUnescape(xml.slice(at, start)) };
    if (xml.startsWith("<!--", start)) at = past("-->", start);
    else if (xml.startsWith(CDATA, start)) {
      at = past("]]>", start);
      yield { kind: "text", text: xml.slice(start + CDATA.length, at - "]]>".length) };
    } else {
      const { name, isEnd, attributes, end } = tagAt(xml, start);
      // The search starts after the last attribute, so a ">" inside a quoted value doesn't end the
      // tag.
      at = past(">", end);
      if (!isEnd) yield { kind: "open", name, attributes };
      if (isEnd || xml[at - 2] === "/") yield { kind: "close", name };
    }
  }
}

function tagAt(xml: string, start: number) {
  TAG_NAME.lastIndex = start;
  // A "<" that begins no tag gives an empty name, and still moves on by one character.
  const [opening = "<", slash, name = ""] = TAG_NAME.exec(xml) ?? [];
  const attributes = new Map<string, string>();
  let end = start + opening.length;
  ATTRIBUTE.lastIndex = end;
  for (let found = ATTRIBUTE.exec(xml); found; found = ATTRIBUTE.exec(xml)) {
    attributes.set(localName(found[1] ?? ""), xmlUnescape(found[2] ?? found[3] ?? ""));
    // Kept apart because a failed match sets `lastIndex` back to 0.
    end = ATTRIBUTE.lastIndex;
  }
  return { name: localName(name), isEnd: slash === "/", attributes, end };
}

function localName(name: string): string {
  // Without a colon `indexOf` gives -1, and the slice from 0 keeps the whole name.
  return name.slice(name.indexOf(":") + 1);
}
