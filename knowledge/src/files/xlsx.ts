import { posix } from "node:path";
import { KnowledgeError } from "../knowledge-error.ts";
import { colOfLetter, GridBuilder, MAX_SHEETS, numberText, type SheetGrid, workbookBudget } from "./sheet-grid.ts";
import { type XmlToken, xmlTokens } from "./xml.ts";
import { zipEntries, type ZipLimits } from "./zip.ts";

type Tokens = Generator<XmlToken>;

const LIMITS: ZipLimits = { entryBytes: 48 * 1024 * 1024, totalBytes: 96 * 1024 * 1024 };

/** The visible worksheets, in the workbook's order. A formula gives the result that was saved with it. */
export function readXlsx(bytes: Uint8Array): SheetGrid[] {
  const entries = new Map(zipEntries(bytes, LIMITS).map((entry) => [entry.path, entry]));
  function tokensOf(path: string): Tokens {
    const entry = entries.get(path);
    if (!entry) throw new KnowledgeError("invalid_input", `工作簿里缺了 ${path}`);
    return xmlTokens(entry.read().toString("utf8"));
  }

  const parts = elements(tokensOf("xl/_rels/workbook.xml.rels"), "Relationship").map((relation) => ({
    id: relation.get("Id"),
    type: relation.get("Type")?.split("/").at(-1),
    path: posix.resolve("/xl", relation.get("Target") ?? "").slice(1),
  }));
  const worksheets = new Map(parts.filter(({ type }) => type === "worksheet").map(({ id, path }) => [id, path]));
  const table = parts.find(({ type }) => type === "sharedStrings");
  const strings = table ? sharedStrings(tokensOf(table.path)) : [];
  const budget = workbookBudget();
  return elements(tokensOf("xl/workbook.xml"), "sheet")
    .flatMap((sheet) => {
      const path = worksheets.get(sheet.get("id"));
      const isVisible = (sheet.get("state") ?? "visible") === "visible";
      return path !== undefined && isVisible ? [{ name: sheet.get("name") ?? "", path }] : [];
    })
    .slice(0, MAX_SHEETS)
    .map(({ name, path }) => readCells(tokensOf(path), strings, new GridBuilder(budget)).finish(name));
}

function elements(tokens: Tokens, name: string): ReadonlyMap<string, string>[] {
  return tokens.flatMap((token) => (token.kind === "open" && token.name === name ? [token.attributes] : [])).toArray();
}

function sharedStrings(tokens: Tokens): string[] {
  const strings: string[] = [];
  for (const token of tokens) if (token.kind === "open" && token.name === "si") strings.push(textUpTo("si", tokens));
  return strings;
}

function readCells(tokens: Tokens, strings: readonly string[], grid: GridBuilder): GridBuilder {
  // A row or a cell without an address follows the one before.
  let [row, col] = [-1, -1];
  for (const token of tokens) {
    if (token.kind !== "open") continue;
    const { name, attributes } = token;
    if (name === "row") [row, col] = [(Math.trunc(Number(attributes.get("r"))) || row + 2) - 1, -1];
    else if (name === "c") {
      [row, col] = addressOf(attributes.get("r")) ?? [row, col + 1];
      grid.set(row, col, cellText(attributes.get("t"), textUpTo("c", tokens), strings));
    } else if (name === "mergeCell") {
      const [from, to] = (attributes.get("ref") ?? "").split(":", 2).map(addressOf);
      if (from && to) grid.merge({ r1: from[0], c1: from[1], r2: to[0], c2: to[1] });
    }
  }
  return grid;
}

/** Takes the tokens up to the element's end: its values and runs of text, without formulas and phonetic guides. */
function textUpTo(element: string, tokens: Tokens): string {
  let text = "";
  let isValue = false;
  let isGuide = false;
  // Leaving a `for … of` would end the generator for the caller too.
  for (let next = tokens.next(); !next.done; next = tokens.next()) {
    const token = next.value;
    if (token.kind === "text") text += isValue && !isGuide ? token.text : "";
    else if (token.name === element) break;
    else if (token.name === "rPh") isGuide = token.kind === "open";
    else isValue = token.kind === "open" && (token.name === "t" || token.name === "v");
  }
  return text.replace(/_x([\dA-F]{4})_/g, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
}

function cellText(type: string | undefined, value: string, strings: readonly string[]): string {
  if (value === "" || type === "e") return "";
  if (type === "s") return strings[Number(value)] ?? "";
  if (type === "b") return value === "1" ? "TRUE" : "FALSE";
  return type === undefined || type === "n" ? numberText(Number(value)) : value;
}

function addressOf(reference: string | undefined): [row: number, col: number] | undefined {
  const [, letters = "", digits] = /^([A-Z]+)([1-9]\d*)$/i.exec(reference ?? "") ?? [];
  const col = colOfLetter(letters);
  return col === undefined ? undefined : [Number(digits) - 1, col];
}
