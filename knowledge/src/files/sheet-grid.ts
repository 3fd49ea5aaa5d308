import { cutText } from "@plenvaro/contracts/text";

export interface SheetGrid {
  name: string;
  /** They may differ in length. */
  rows: string[][];
  /** The sheet holds more than was read. */
  cut?: true;
}

/** From 0, with both ends. */
export interface CellRange {
  r1: number;
  c1: number;
  r2: number;
  c2: number;
}

export const SHEET_LIMITS = { rows: 20_000, cols: 100, cellChars: 32_767 } as const;
export const MAX_SHEETS = 30;

/** One cell far out, or one merged range, costs a file a few bytes and us the whole area. */
const MAX_WORKBOOK_CELLS = 5_000_000;
/** So does one long text that thousands of cells refer to. */
const MAX_WORKBOOK_CHARS = 20_000_000;
const MAX_NAME_CHARS = 100;

/** What is left for the sheets of one workbook. */
export interface CellBudget {
  cells: number;
  chars: number;
}

export function workbookBudget(): CellBudget {
  return { cells: MAX_WORKBOOK_CELLS, chars: MAX_WORKBOOK_CHARS };
}

export function clampGrid(rows: readonly string[][]): string[][] {
  return rows.slice(0, SHEET_LIMITS.rows).map((row) => row.slice(0, SHEET_LIMITS.cols).map(clampCell));
}

/** Gives the empty cells of each range the text of its first. */
export function fillMerged(rows: string[][], ranges: readonly CellRange[]): void {
  for (const range of ranges) {
    const value = rows[range.r1]?.[range.c1];
    if (!value) continue;
    const { r1, c1, r2, c2 } = withinLimits(range);
    for (let r = r1; r <= r2; r++) {
      const row = reach(rows, r, c2);
      for (let c = c1; c <= c2; c++) row[c] ||= value;
    }
  }
}

/** Collects the cells of one sheet, which a file may give in any order. */
export class GridBuilder {
  private readonly rows: string[][] = [];
  private readonly merged: CellRange[] = [];
  private readonly budget: CellBudget;
  private isCut = false;

  constructor(budget: CellBudget) {
    this.budget = budget;
  }

  set(row: number, col: number, text: string): void {
    if (text === "") return;
    const isInside = row >= 0 && row < SHEET_LIMITS.rows && col >= 0 && col < SHEET_LIMITS.cols;
    const kept = clampCell(text);
    if (!isInside || kept.length < text.length) this.isCut = true;
    if (isInside && this.spend(col + 1 - (this.rows[row]?.length ?? 0), kept.length))
      reach(this.rows, row, col)[col] = kept;
  }

  merge(range: CellRange): void {
    const { r1, c1, r2, c2 } = withinLimits(range);
    if (r1 <= r2 && c1 <= c2 && this.spend((r2 - r1 + 1) * (c2 + 1), 0)) this.merged.push({ r1, c1, r2, c2 });
  }

  finish(name: string): SheetGrid {
    for (const range of this.merged) {
      const { r1, c1, r2, c2 } = range;
      const chars = (r2 - r1 + 1) * (c2 - c1 + 1) * (this.rows[r1]?.[c1]?.length ?? 0);
      if (this.spend(0, chars)) fillMerged(this.rows, [range]);
    }
    return { name: cutText(name, MAX_NAME_CHARS), rows: this.rows, ...(this.isCut && { cut: true }) };
  }

  private spend(cells: number, chars: number): boolean {
    if (cells > this.budget.cells || chars > this.budget.chars) {
      this.isCut = true;
      // Short cells would still fit, and give rows that lack their long ones.
      if (chars > this.budget.chars) this.budget.chars = 0;
      return false;
    }
    this.budget.cells -= Math.max(0, cells);
    this.budget.chars -= chars;
    return true;
  }
}

/** "A" for 0, "AA" for 26. */
export function colLetter(col: number): string {
  const last = String.fromCharCode(65 + (col % 26));
  return col < 26 ? last : colLetter(Math.floor(col / 26) - 1) + last;
}

export function colOfLetter(letters: string): number | undefined {
  if (!/^[a-z]{1,3}$/i.test(letters)) return undefined;
  return Array.from(letters.toUpperCase()).reduce((col, letter) => col * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

function clampCell(text: string): string {
  return text.length > SHEET_LIMITS.cellChars ? cutText(text, SHEET_LIMITS.cellChars) : text;
}

function withinLimits(range: CellRange): CellRange {
  return { ...range, r2: Math.min(range.r2, SHEET_LIMITS.rows - 1), c2: Math.min(range.c2, SHEET_LIMITS.cols - 1) };
}

/** The row, padded so that it has this column. */
function reach(rows: string[][], r: number, c: number): string[] {
  while (rows.length < r) rows.push([]);
  const row = (rows[r] ??= []);
  while (row.length <= c) row.push("");
  return row;
}
