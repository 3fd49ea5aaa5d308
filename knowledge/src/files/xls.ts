/*
 * Turns the bytes of a legacy workbook into text grids, one for each visible worksheet. The stream
 * is read as records from offset 0 for the workbook's globals, then again from each sheet's own
 * offset for its cells. The globals come first because cells refer to shared strings and number
 * styles by index. All grids of a workbook are built on one budget.
 */
import { KnowledgeError } from "../knowledge-error.ts";
import { type BiffRecord, PieceReader, piecesAt, readSst, RECORD, records } from "./biff.ts";
import { workbookStream } from "./compound-file.ts";
import { numberKindOf, type NumberStyles, numberText } from "./number-formats.ts";
import { GridBuilder, MAX_SHEETS, type SheetGrid, workbookBudget } from "./sheet-grid.ts";

const BIFF8 = 0x0600;
/** A cell's record begins with its row, its column and its format. */
const STYLE = 4;
const VALUE = 6;
const FORMULA_RESULT = { text: 0, boolean: 1 };

/** The visible worksheets of a legacy workbook, in its order. */
export function readXls(bytes: Uint8Array): SheetGrid[] {
  try {
    return readWorkbook(workbookStream(bytes));
  } catch (error) {
    // A record that is shorter than its type demands.
    throw error instanceof RangeError ? invalid("记录不完整") : error;
  }
}

function readWorkbook(stream: Buffer): SheetGrid[] {
  const globals = records(stream, 0);
  const [first] = globals;
  if (first?.type !== RECORD.bof) throw invalid("开头不是 BOF");
  if (first.data.readUInt16LE(0) !== BIFF8) throw invalid("不是 BIFF8");
  // A password leaves the contents of later records encrypted, so this check comes before any of
  // them is interpreted.
  if (globals.some(({ type }) => type === RECORD.filePass)) throw invalid("工作簿有密码，去掉密码再传");

  const table = globals.findIndex(({ type }) => type === RECORD.sst);
  // Without a table the list is empty, and a cell that refers to it gets an empty text.
  const strings = table < 0 ? [] : readSst(piecesAt(globals, table));
  const styles = numberStylesIn(globals);
  const budget = workbookBudget();
  return globals
    .filter(isVisibleWorksheet)
    .slice(0, MAX_SHEETS)
    .map(({ data }) => {
      const grid = new GridBuilder(budget);
      // The sheet's entry in the globals begins with the offset of its own records in the same
      // stream.
      readXlsSheet(records(stream, data.readUInt32LE(0)), strings, styles, grid);
      return grid.finish(new PieceReader([data.subarray(6)]).string(1));
    });
}

function isVisibleWorksheet({ type, data }: BiffRecord): boolean {
  // Byte 4 is the hidden state and byte 5 the kind of sheet. Zero in both means a visible
  // worksheet, so charts and macro sheets drop out here.
  return type === RECORD.boundSheet && data[4] === 0 && data[5] === 0;
}

function numberStylesIn(globals: readonly BiffRecord[]): NumberStyles {
  const dataOf = (wanted: number) => globals.filter(({ type }) => type === wanted).map(({ data }) => data);
  const codes = new Map(
    dataOf(RECORD.format).map((data) => [data.readUInt16LE(0), new PieceReader([data.subarray(2)]).string()]),
  );
  // A cell gives its style as a position in `kinds`, so every style record must keep its place,
  // even one with a plain format.
  return {
    kinds: dataOf(RECORD.cellStyle).map((data) => numberKindOf(data.readUInt16LE(2), codes)),
    from1904: dataOf(RECORD.date1904).some((data) => data[0] === 1),
  };
}

function readXlsSheet(
  sheet: readonly BiffRecord[],
  strings: readonly string[],
  styles: NumberStyles,
  grid: GridBuilder,
): void {
  // The text that a formula gave follows it in a record of its own.
  let formula: Buffer | undefined;
  // `across` counts cells to the right of the record's first column, for a record that holds
  // several cells.
  const put = (cell: Buffer, text: string, across = 0) =>
    grid.set(cell.readUInt16LE(0), cell.readUInt16LE(2) + across, text);
  const putNumber = (cell: Buffer, value: number, across = 0) =>
    put(cell, numberText(value, cell.readUInt16LE(STYLE + 6 * across), styles), across);

  for (const [index, { type, data }] of sheet.entries()) {
    if (type === RECORD.labelSst) put(data, strings[data.readUInt32LE(VALUE)] ?? "");
    else if (type === RECORD.label) put(data, new PieceReader([data.subarray(VALUE)]).string());
    else if (type === RECORD.number) putNumber(data, data.readDoubleLE(VALUE));
    else if (type === RECORD.rk) putNumber(data, rkValue(data.readInt32LE(VALUE)));
    else if (type === RECORD.boolErr) put(data, data[VALUE + 1] === 0 ? booleanText(data[VALUE]) : "");
    else if (type === RECORD.mulRk) {
      // Each cell takes six bytes, two of style and four of number. At 18 the number is that of
      // the third cell: 18 / 6 - 1 gives 2 across, and its style lies at 4 + 6 * 2 = 16. The
      // record ends with two bytes for its last column, so the bound still admits the last cell
      // and then stops.
      for (let at = VALUE; at + 6 <= data.length; at += 6) putNumber(data, rkValue(data.readInt32LE(at)), at / 6 - 1);
    } else if (type === RECORD.formula) {
      // A result that is no number has 0xffff in its top two bytes, and its first byte tells the
      // kind. Read as a double it would be NaN.
      const isNumber = data.readUInt16LE(VALUE + 6) !== 0xffff;
      // Set anew by each formula, so that a text record can't land in the cell of an earlier one.
      // An error or an empty result puts nothing.
      formula = !isNumber && data[VALUE] === FORMULA_RESULT.text ? data : undefined;
      if (isNumber) putNumber(data, data.readDoubleLE(VALUE));
      else if (data[VALUE] === FORMULA_RESULT.boolean) put(data, booleanText(data[VALUE + 2]));
    } else if (type === RECORD.string && formula) put(formula, new PieceReader(piecesAt(sheet, index)).string());
    else if (type === RECORD.mergedCells) {
      // The ranges follow a two-byte count, eight bytes each, with both rows before both columns.
      for (let at = 2; at + 8 <= data.length; at += 8) {
        const field = (n: number) => data.readUInt16LE(at + 2 * n);
        grid.merge({ r1: field(0), r2: field(1), c1: field(2), c2: field(3) });
      }
    }
  }
}

/** Thirty bits of an integer or of a double's upper half, and two that say which, and whether it is in hundredths. */
function rkValue(rk: number): number {
  // The lower half of the double stays zero, and the two flag bits are masked out of the upper
  // one. As an integer in hundredths, 49383 has both flags set: 49383 >> 2 is 12345, which gives
  // 123.45. The shift keeps the sign.
  const double = Buffer.alloc(8);
  double.writeInt32LE(rk & ~0b11, 4);
  const value = rk & 0b10 ? rk >> 2 : double.readDoubleLE(0);
  return rk & 0b01 ? value / 100 : value;
}

function booleanText(byte: number | undefined): string {
  return byte ? "TRUE" : "FALSE";
}

function invalid(message: string): KnowledgeError {
  return new KnowledgeError("invalid_input", message);
}
