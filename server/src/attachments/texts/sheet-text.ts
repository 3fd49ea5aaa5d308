import { singleSpaced } from "@plenvaro/contracts/lenient";
import { ASSISTANT_FILE_MAX_CHARS } from "./file-text.ts";

interface Grid {
  name: string;
  rows: readonly (readonly string[])[];
}

export interface SheetText {
  text: string;
  /** The lines in `text`, without the sheets' names. */
  rows: number;
  /** The lines that all sheets hold. */
  total: number;
}

/** Sheets as lines of cells, as many as fit into `most` characters. */
export function sheetText(grids: readonly Grid[], most = ASSISTANT_FILE_MAX_CHARS): SheetText {
  const isNamed = grids.filter(({ rows }) => rows.flat().some((cell) => cell.trim() !== "")).length > 1;
  const filled = grids.flatMap(({ name, rows }) => {
    const lines = linesOf(rows);
    return lines.length > 0 ? { name, lines } : [];
  });
  const written: string[] = [];
  let room = most;
  let rows = 0;
  const write = (line: string): boolean => {
    const cost = line.length + 1;
    // What comes after the first line that doesn't fit would stand in a gap.
    room = cost > room ? -1 : room - cost;
    if (room >= 0) written.push(line);
    return room >= 0;
  };
  for (const { name, lines } of filled) {
    if (room < 0) break;
    if (isNamed && !write(`## ${singleSpaced(name) || "表"}`)) break;
    for (const line of lines) {
      if (!write(line)) break;
      rows += 1;
    }
  }
  return { text: written.join("\n"), rows, total: filled.reduce((sum, { lines }) => sum + lines.length, 0) };
}

function linesOf(rows: Grid["rows"]): string[] {
  return rows.flatMap((row) => {
    const cells = row.map(singleSpaced);
    const line = cells.slice(0, cells.findLastIndex(Boolean) + 1).join(" | ");
    return /[^|\s]/.test(line) ? line : [];
  });
}
