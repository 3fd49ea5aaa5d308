/*
 * Turns sheet grids into question and answer rows, under mappings that say where the header stands
 * and which column holds which field. `counted` runs the same extraction as the final read, so its
 * count agrees with that read for the same grid and mapping. Neighbouring rows with one question
 * and one variant fold into a single entry.
 */
import type { SheetGrid } from "../../files/sheet-grid.ts";
import { type FaqColumn, type FaqField, findHeaderRow, guessColumns } from "./columns.ts";

/** How one sheet is read. */
export type FaqMapping = {
  sheet: string;
  /** From 1. */
  header_row: number;
  columns: FaqColumn[];
  /** How many questions it yields. */
  rows: number;
  by: "rules" | "model";
};

export interface FaqRow {
  sheet: string;
  /** From 1. */
  row: number;
  question: string;
  answer: string;
  category?: string;
  product?: string;
  language?: string;
}

export interface FaqAnalysis {
  grids: SheetGrid[];
  mappings: FaqMapping[];
}

export interface FaqRows {
  rows: FaqRow[];
  /** Rows that have only a question, or only an answer. */
  skipped: number;
}

const DETAILS = ["category", "product", "language"] as const;

export function ruleMapping(grid: SheetGrid): FaqMapping | undefined {
  const index = findHeaderRow(grid.rows);
  if (index === undefined) return undefined;
  const columns = guessColumns(grid.rows[index] ?? []);
  // The 0 is a placeholder that `counted` overwrites.
  return counted(grid, { sheet: grid.name, header_row: index + 1, columns, rows: 0, by: "rules" });
}

export function counted(grid: SheetGrid, mapping: FaqMapping): FaqMapping {
  return { ...mapping, rows: extractFaqRows(grid, mapping).rows.length };
}

/** A question that stands in several rows one below the other, as a merged cell does, has all their answers. */
export function extractFaqRows(grid: SheetGrid, { header_row, columns }: FaqMapping): FaqRows {
  const cols = new Map(columns.map(({ field, col }) => [field, col]));
  // A field without a column looks up index -1, which finds nothing, so it reads as "" like a
  // blank cell or a short row.
  const cell = (index: number, field: FaqField) => grid.rows[index]?.[cols.get(field) ?? -1]?.trim() ?? "";
  const found: FaqRows = { rows: [], skipped: 0 };
  let above: { row: FaqRow; index: number; answers: Set<string> } | undefined;

  // `header_row` counts from 1, so as an index from 0 it is already the row below the header.
  for (let index = header_row; index < grid.rows.length; index++) {
    const [question, answer] = [cell(index, "question"), cell(index, "answer")];
    const isHeader = question === cell(header_row - 1, "question") && answer === cell(header_row - 1, "answer");
    // Equal texts include blank rows, where both are "". Neither these nor repeated headers count
    // as skipped.
    if (question === answer || isHeader) continue;
    if (question === "" || answer === "") {
      found.skipped += 1;
      continue;
    }
    const row: FaqRow = { sheet: grid.name, row: index + 1, question, answer };
    for (const detail of DETAILS) if (cell(index, detail) !== "") row[detail] = cell(index, detail);
    // A row passed over in between leaves `above.index` behind and so ends the run. Category isn't
    // compared: the first row's stays.
    if (above?.index === index - 1 && above.row.question === question && variantOf(above.row) === variantOf(row)) {
      // Answers "a", "b", "a" give "a\nb". `above.row` is the object already in `found.rows`, so
      // appending changes the result.
      if (!above.answers.has(answer)) above.row.answer += `\n${answer}`;
      above.index = index;
    } else {
      found.rows.push(row);
      above = { row, index, answers: new Set() };
    }
    // Whole answer and single lines are both kept, so after "a\nb" a row with just "b" adds
    // nothing.
    for (const line of [answer, ...answer.split("\n")]) above.answers.add(line);
  }
  return found;
}

export function rowsOf({ grids, mappings }: FaqAnalysis): FaqRows {
  const sheets = mappings.flatMap((mapping) => {
    const grid = grids.find(({ name }) => name === mapping.sheet);
    return grid ? [extractFaqRows(grid, mapping)] : [];
  });
  return { rows: sheets.flatMap(({ rows }) => rows), skipped: sheets.reduce((sum, { skipped }) => sum + skipped, 0) };
}

/** One question has an answer of its own for each product and language. */
export function variantOf({ product = "", language = "" }: Pick<FaqRow, "product" | "language">): string {
  // The NUL keeps "ab" with no language apart from "a" with language "b".
  return `${product.trim()}\0${language.trim()}`.toLowerCase();
}
