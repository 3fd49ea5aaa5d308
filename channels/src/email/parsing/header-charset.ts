import { isUtf8 } from "node:buffer";

/** Mail programs that write 8-bit text and name no charset are, among our users' mail, nearly all Chinese ones. */
export const UNDECLARED_CHARSET = "gb18030";

interface BlockFacts {
  charset: string | undefined;
  boundary: string | undefined;
  embedsMessage: boolean;
}

/**
 * Rewrites header lines that hold raw text in a legacy charset as UTF-8, which is how the MIME parser reads them. Bodies stay
 * as they are. The lines are handled as Latin-1 strings, in which every character is one byte.
 */
export function normalize8bitHeaders(bytes: Uint8Array): Uint8Array {
  if (isUtf8(bytes)) return bytes;
  const written: string[] = [];
  const boundaries = new Set<string>();
  let block: string[] | undefined = [];

  for (const line of Buffer.from(bytes)
    .toString("latin1")
    .split(/(?<=\n)/)) {
    if (!block) {
      written.push(line);
      if (opensPart(line.trimEnd(), boundaries)) block = [];
    } else if (line === "\n" || line === "\r\n") {
      const facts = factsOf(block);
      written.push(repaired(block, facts.charset), line);
      if (facts.boundary) boundaries.add(facts.boundary);
      block = facts.embedsMessage ? [] : undefined;
    } else {
      block.push(line);
    }
  }
  if (block) written.push(repaired(block, factsOf(block).charset));
  return Buffer.from(written.join(""), "latin1");
}

function opensPart(line: string, boundaries: ReadonlySet<string>): boolean {
  return line.startsWith("--") && !line.endsWith("--") && boundaries.has(line.slice(2));
}

function factsOf(block: readonly string[]): BlockFacts {
  const unfolded = block.join("").replace(/\r?\n[ \t]+/g, " ");
  const type = /^content-type:(.*)/im.exec(unfolded)?.[1] ?? "";
  const boundary = /boundary\s*=\s*(?:"([^"]*)"|([^\s;]+))/i.exec(type);
  return {
    charset: /charset\s*=\s*"?([\w.:-]+)/i.exec(type)?.[1],
    boundary: boundary?.[1] ?? boundary?.[2],
    embedsMessage: /^\s*message\/(?:rfc822|global)(?![\w-])/i.test(type),
  };
}

function repaired(block: readonly string[], charset = UNDECLARED_CHARSET): string {
  return block.map((line) => repairedLine(line, charset)).join("");
}

function repairedLine(line: string, charset: string): string {
  const bytes = Buffer.from(line, "latin1");
  // A header line can't be in an encoding that doesn't keep ASCII, whatever the body is in.
  if (isUtf8(bytes) || /^(?:utf-?16|ucs-2|unicode)/i.test(charset)) return line;
  try {
    return Buffer.from(new TextDecoder(charset, { fatal: true }).decode(bytes)).toString("latin1");
  } catch {
    // An unknown charset, or bytes that aren't in it: the parser makes of the line what it can.
    return line;
  }
}
