import { KnowledgeError } from "../knowledge-error.ts";
import { bufferOf } from "./plain-text.ts";
import { xmlTokens } from "./xml.ts";
import { zipEntries, type ZipLimits } from "./zip.ts";

const LIMITS: ZipLimits = { entryBytes: 48 * 1024 * 1024, totalBytes: 96 * 1024 * 1024 };
const HEADING = /^h([1-6])$/;

/** With its headings marked as in Markdown, and a line for each row of a table. Images are left out. */
export async function readDocx(bytes: Uint8Array): Promise<string> {
  // The library unpacks whatever it is given, so the archive's real size is found out first.
  for (const entry of zipEntries(bytes, LIMITS)) entry.read();
  const { default: mammoth } = await import("mammoth");
  const convertImage = mammoth.images.imgElement(async () => ({ src: "" }));
  try {
    return textOfMarkup((await mammoth.convertToHtml({ buffer: bufferOf(bytes) }, { convertImage })).value);
  } catch {
    throw new KnowledgeError("invalid_input", "这份 Word 文件打不开，可能坏了");
  }
}

/** For markup that is well-formed and has no attributes that matter. */
function textOfMarkup(html: string): string {
  let text = "";
  let cells = 0;
  // Looking at the end of a text that grows would copy it each time.
  let isLineStart = true;
  const write = (part: string): void => {
    if (part === "") return;
    text += part;
    isLineStart = part.endsWith("\n");
  };
  const breakLine = (): void => {
    if (cells > 0) write(" ");
    else if (!isLineStart) write("\n");
  };
  for (const token of xmlTokens(html)) {
    if (token.kind === "text") {
      write(cells > 0 ? token.text.replaceAll("\n", " ") : token.text);
      continue;
    }
    const { kind, name } = token;
    const level = HEADING.exec(name)?.[1];
    if (name === "td" || name === "th") {
      cells += kind === "open" ? 1 : -1;
      if (kind === "close") write("| ");
    } else if (name === "p" || name === "br" || name === "li" || name === "tr" || level) {
      breakLine();
      if (kind === "open" && cells === 0) write(level ? `${"#".repeat(Number(level))} ` : name === "li" ? "- " : "");
    }
  }
  return text
    .replace(/[ \t]+/g, " ")
    .replace(/^ | (?:\| )?$/gm, "")
    .trim();
}
