/*
 * Reads the visible worksheets of a zipped XML workbook into text grids, without building a tree.
 * The relationships lead from the ids in the workbook to the paths of its parts; shared strings
 * and number styles are loaded before the sheets, since cells point into them by index. Each part
 * is a generator of tokens that runs once and forwards only. Functions pass it to one another:
 * `textUpTo` takes the tokens of one element and leaves the rest to its caller, so the order of
 * calls decides who sees which token.
 */
import { posix } from "node:path";
import { KnowledgeError } from "../knowledge-error.ts";
import { numberKindOf, type NumberKind, type NumberStyles, numberText } from "./number-formats.ts";
import { colOfLetter, GridBuilder, MAX_SHEETS, type SheetGrid, workbookBudget } from "./sheet-grid.ts";
import { type XmlToken, xmlTokens } from "./xml.ts";
import { zipEntries, type ZipLimits } from "./zip.ts";

type Tokens = Generator<XmlToken>;

/** What the cells of all sheets refer to. */
interface Shared extends NumberStyles {
  strings: readonly string[];
}

const LIMITS: ZipLimits = { entryBytes: 48 * 1024 * 1024, totalBytes: 96 * 1024 * 1024 };

/** The visible worksheets, in the workbook's order. A formula gives the result that was saved with it. */
export function readXlsx(bytes: Uint8Array): SheetGrid[] {
  const entries = new Map(zipEntries(bytes, LIMITS).map((entry) => [entry.path, entry]));
  // Every call inflates the part again and counts it against the limits again, as happens to the
  // workbook's own part, which is read twice.
  function tokensOf(path: string): Tokens {
    const entry = entries.get(path);
    if (!entry) throw new KnowledgeError("invalid_input", `工作簿里缺了 ${path}`);
    return xmlTokens(entry.read().toString("utf8"));
  }

  // Only the last segment of a type is compared, since the part before it differs between variants
  // of the format. A target may be relative to "xl" or absolute: "worksheets/sheet1.xml" and
  // "/xl/worksheets/sheet1.xml" both become "xl/worksheets/sheet1.xml", the form of the archive's
  // paths.
  const parts = elements(tokensOf("xl/_rels/workbook.xml.rels"), "Relationship").map((relation) => ({
    id: relation.get("Id"),
    type: relation.get("Type")?.split("/").at(-1),
    path: posix.resolve("/xl", relation.get("Target") ?? "").slice(1),
  }));
  const worksheets = new Map(parts.filter(({ type }) => type === "worksheet").map(({ id, path }) => [id, path]));
  const table = parts.find(({ type }) => type === "sharedStrings");
  const styles = parts.find(({ type }) => type === "styles");
  const [properties] = elements(tokensOf("xl/workbook.xml"), "workbookPr");
  const shared: Shared = {
    strings: table ? sharedStrings(tokensOf(table.path)) : [],
    kinds: styles ? numberKinds(tokensOf(styles.path)) : [],
    from1904: ["1", "true"].includes(properties?.get("date1904") ?? ""),
  };
  const budget = workbookBudget();
  // A sheet's "id" is the relationship's, its prefix dropped by the tokenizer. Ids of other kinds
  // of sheet aren't in `worksheets`, and a missing state means visible. The cut to `MAX_SHEETS`
  // comes before the cells are read, so the sheets beyond it are never inflated.
  return elements(tokensOf("xl/workbook.xml"), "sheet")
    .flatMap((sheet) => {
      const path = worksheets.get(sheet.get("id"));
      const isVisible = (sheet.get("state") ?? "visible") === "visible";
      return path !== undefined && isVisible ? [{ name: sheet.get("name") ?? "", path }] : [];
    })
    .slice(0, MAX_SHEETS)
    .map(({ name, path }) => readCells(tokensOf(path), shared, new GridBuilder(budget)).finish(name));
}

function elements(tokens: Tokens, name: string): ReadonlyMap<string, string>[] {
  return tokens.flatMap((token) => (token.kind === "open" && token.name === name ? [token.attributes] : [])).toArray();
}

function sharedStrings(tokens: Tokens): string[] {
  const strings: string[] = [];
  // An empty item must add an empty text too, or all later indexes would shift.
  for (const token of tokens) if (token.kind === "open" && token.name === "si") strings.push(textUpTo("si", tokens));
  return strings;
}

/** The formats come before the cells' styles, and other lists of styles before and after them. */
function numberKinds(tokens: Tokens): NumberKind[] {
  const codes = new Map<number, string>();
  // Undefined until the cells' list opens, so that the "xf" elements of an earlier list are passed
  // over. A cell's style is a position in this list.
  let kinds: NumberKind[] | undefined;
  for (const token of tokens) {
    // Stops here because a later list may hold "xf" elements as well.
    if (token.kind === "close" && token.name === "cellXfs") break;
    if (token.kind !== "open") continue;
    const id = Number(token.attributes.get("numFmtId"));
    if (token.name === "numFmt") codes.set(id, token.attributes.get("formatCode") ?? "");
    else if (token.name === "cellXfs") kinds = [];
    else if (token.name === "xf") kinds?.push(numberKindOf(id, codes));
  }
  return kinds ?? [];
}

function readCells(tokens: Tokens, shared: Shared, grid: GridBuilder): GridBuilder {
  // A row or a cell without an address follows the one before.
  let [row, col] = [-1, -1];
  for (const token of tokens) {
    if (token.kind !== "open") continue;
    const { name, attributes } = token;
    // Rows are numbered from 1 in the file and from 0 here. "5" gives 4; a row after it without a
    // number gives 4 + 2 - 1 = 5. The column returns to -1, so that a first cell without an
    // address lands in column 0.
    if (name === "row") [row, col] = [(Math.trunc(Number(attributes.get("r"))) || row + 2) - 1, -1];
    else if (name === "c") {
      [row, col] = addressOf(attributes.get("r")) ?? [row, col + 1];
      // Reading the text also moves the generator past the cell's end, so the loop goes on with
      // the next cell.
      grid.set(row, col, cellText(attributes, textUpTo("c", tokens), shared));
    } else if (name === "mergeCell") {
      // A reference to a single cell has no second half and merges nothing.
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
  // A character that XML can't hold is written as its code: "_x000D_" is a carriage return. The
  // single pass matters for an escaped underscore: "_x005F_x000D_" gives the literal text
  // "_x000D_".
  return text.replace(/_x([\dA-F]{4})_/g, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
}

function cellText(attributes: ReadonlyMap<string, string>, value: string, shared: Shared): string {
  const type = attributes.get("t") ?? "n";
  // Must come first: `Number("")` is 0, so an empty cell would otherwise show the first shared
  // string or a zero.
  if (value === "" || type === "e") return "";
  if (type === "s") return shared.strings[Number(value)] ?? "";
  if (type === "b") return value === "1" ? "TRUE" : "FALSE";
  // A number without a style uses style 0. The remaining types, such as a formula's text, are
  // taken as they stand.
  return type === "n" ? numberText(Number(value), Number(attributes.get("s") ?? 0), shared) : value;
}

function addressOf(reference: string | undefined): [row: number, col: number] | undefined {
  const [, letters = "", digits] = /^([A-Z]+)([1-9]\d*)$/i.exec(reference ?? "") ?? [];
  const col = colOfLetter(letters);
  return col === undefined ? undefined : [Number(digits) - 1, col];
}
