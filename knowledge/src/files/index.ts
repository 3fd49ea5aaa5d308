// Sheets, documents and archives are read here for the whole system. Every reader is bounded, and trusts no number in a file.
export { readCsv, sniffDelimiter } from "./csv.ts";
export { type DocumentFormat, documentFormatOf, type DocumentText, readDocument } from "./document.ts";
export { decodeText, isPlainText } from "./plain-text.ts";
export { colLetter, SHEET_LIMITS, type SheetGrid } from "./sheet-grid.ts";
export { readSpreadsheet, type SheetFormat, sheetFormatOf } from "./spreadsheet.ts";
export { xmlTokens, xmlUnescape } from "./xml.ts";
export { type PackFile, unzipFiles, zipEntries, type ZipEntry, type ZipLimits } from "./zip.ts";
