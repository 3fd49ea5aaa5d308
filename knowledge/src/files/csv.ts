/*
 * Reads delimited text into a grid within the sheet limits. `csvGrid` drops a byte order mark,
 * pulls rows from a generator that guesses the delimiter first, and marks the grid as cut when
 * something didn't fit.
 */
import { clampGrid, SHEET_LIMITS, type SheetGrid } from "./sheet-grid.ts";

/** A tie goes to the earlier one. */
const DELIMITERS = [",", ";", "\t"];

/**
 * Counts only in the first line and outside quotes: "a,b";c;d has two semicolons that count and no
 * comma. Without any delimiter the answer is a comma.
 */
export function sniffDelimiter(text: string): string {
  const counts = new Map(DELIMITERS.map((delimiter) => [delimiter, 0]));
  let isQuoted = false;
  for (const character of text) {
    if (character === '"') isQuoted = !isQuoted;
    if (isQuoted) continue;
    if (character === "\r" || character === "\n") break;
    const count = counts.get(character);
    if (count !== undefined) counts.set(character, count + 1);
  }
  return [...counts].reduce((best, other) => (other[1] > best[1] ? other : best))[0];
}

export function readCsv(text: string): string[][] {
  return csvGrid("", text).rows;
}

export function csvGrid(name: string, text: string): SheetGrid {
  // One row over the limit shows that there are more, and the rest is never parsed.
  const rows = [...rowsIn(text.replace(/^\uFEFF/, "")).take(SHEET_LIMITS.rows + 1)];
  const isCut = rows.length > SHEET_LIMITS.rows || rows.some((row) => row.some(isBeyondLimits));
  return { name, rows: clampGrid(rows), ...(isCut && { cut: true }) };
}

function isBeyondLimits(cell: string, col: number): boolean {
  // Past the last column the limit is 0, so empty cells there don't count as cut.
  return cell.length > (col < SHEET_LIMITS.cols ? SHEET_LIMITS.cellChars : 0);
}

function* rowsIn(text: string): Generator<string[]> {
  const delimiter = sniffDelimiter(text);
  let row: string[] = [];
  let cell = "";
  let isQuoted = false;
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at);
    if (isQuoted) {
      // Within quotes, delimiters and line breaks are text, and a doubled quote stands for one.
      if (character !== '"') cell += character;
      else if (text[at + 1] === '"') cell += text.charAt(++at);
      else isQuoted = false;
    } else if (character === '"' && cell === "") isQuoted = true;
    else if (character === delimiter) {
      // Of the cells past the last column, one is enough to tell that the row was cut.
      if (row.length < SHEET_LIMITS.cols || (row.length === SHEET_LIMITS.cols && cell !== "")) row.push(cell);
      cell = "";
    } else if (character === "\r" || character === "\n") {
      if (character === "\r" && text[at + 1] === "\n") at++;
      yield [...row, cell];
      [row, cell] = [[], ""];
    } else cell += character;
  }
  // Keeps a last row without a line break, and adds none after a final break.
  if (cell !== "" || row.length > 0) yield [...row, cell];
}
