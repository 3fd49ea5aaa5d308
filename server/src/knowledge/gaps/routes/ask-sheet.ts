/*
 * Uses an online sheet as a register of questions that colleagues fill with answers. Opening it
 * reads all rows once and finds the columns by their header names; a sheet without a question and
 * an answer column is refused. The object returned then appends entries through `sheets`, and
 * looks answers up in the rows read at opening, so later changes need another opening.
 */
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { type AskFailure, plainName } from "./feishu.ts";

/** Online sheets and multi-dimensional tables. Rows count from 1, and the first is the header. */
export interface OnlineSheets {
  read(url: string): Promise<{ ok: true; rows: unknown[][] } | AskFailure>;
  append(url: string, cells: string[]): Promise<{ ok: true; row?: number } | AskFailure>;
}

const NOT_CONNECTED: AskFailure = {
  ok: false,
  error: "这个品牌还没接飞书在线表格。",
  fix: "在「消息渠道」里接上飞书应用。",
};

/**
 * Stands in where no sheet is connected, so callers meet an ordinary failure and need no null
 * check.
 */
export const NO_SHEETS: OnlineSheets = { read: async () => NOT_CONNECTED, append: async () => NOT_CONNECTED };

/** The narrow names stand first: "问题分类" and "回答人" contain the names of other columns. */
const COLUMNS = [
  ["category", ["问题分类", "分类", "类别", "类型", "category"]],
  ["date", ["提问时间", "登记时间", "日期", "时间", "date"]],
  ["answered_by", ["回答人", "回复人", "答复人", "answered by"]],
  ["source", ["来源", "出处", "source"]],
  ["answer", ["答案", "官方口径", "回答", "答复", "回复", "answer"]],
  ["question", ["问题", "提问", "question"]],
] as const;

type Column = (typeof COLUMNS)[number][0];

export function mapAskColumns(header: readonly string[]): Map<Column, number> {
  const free = new Map(header.map(plainName).entries());
  const columns = new Map<Column, number>();
  // Exact names are tried for all columns before partial ones. With "问题分类（必选）" and "问题描述", the
  // second pass gives the first cell to `category`, which leaves the other for `question`.
  const passes = [(cell: string, name: string) => cell === name, (cell: string, name: string) => cell.includes(name)];
  for (const fits of passes) {
    for (const [column, names] of COLUMNS.filter(([key]) => !columns.has(key))) {
      // Earlier names win over later ones, then the leftmost cell. A cell that was taken leaves
      // `free`, so it can't serve two columns.
      const [[index] = []] = names.flatMap((name) => [...free].filter(([, cell]) => fits(cell, plainName(name))));
      if (index === undefined) continue;
      columns.set(column, index);
      free.delete(index);
    }
  }
  return columns;
}

export function bitableText(value: unknown): string {
  if (typeof value === "string" || typeof value === "number") return String(value).trim();
  if (!Array.isArray(value)) return textOf(recordOf(value).text).trim();
  return value
    .map((part) => textOf(recordOf(part).text) || textOf(recordOf(part).name))
    .join("")
    .trim();
}

export async function openAskSheet(sheets: OnlineSheets, url: string) {
  const read = await sheets.read(url);
  if (!read.ok) return read;
  const [header = [], ...rows] = read.rows.map((row) => row.map(bitableText));
  const columns = mapAskColumns(header);
  if (!columns.has("question") || !columns.has("answer")) {
    const failure: AskFailure = {
      ok: false,
      error: "表的第一行里没找到问题和答案两列。",
      fix: "在表头加上「问题」和「答案」。",
    };
    return failure;
  }
  // A column that the sheet lacks gives index -1, and so an empty text.
  const cell = (row: string[], column: Column): string => row[columns.get(column) ?? -1] ?? "";
  return {
    ok: true as const,
    register(entry: Partial<Record<Column, string>>) {
      // The row is as wide as the header. Columns that were not recognised stay blank, and values
      // without a column are dropped.
      const cells = header.map(() => "");
      for (const [column, index] of columns) cells[index] = inert(entry[column] ?? "");
      return sheets.append(url, cells);
    },
    /** By the question's words: people sort and delete rows, so its number may be another's by now. */
    answerTo(question: string): { answer: string; by: string } | undefined {
      // `register` wrote the question through `inert`, so the search must do the same: "=1+1 是多少"
      // stands in the sheet as "1+1 是多少". Of equal questions the last row counts, even if its
      // answer is still empty.
      const row = rows.findLast((one) => cell(one, "question") === inert(question));
      return row && cell(row, "answer") ? { answer: cell(row, "answer"), by: cell(row, "answered_by") } : undefined;
    },
  };
}

/** A customer's words must not become a formula. */
function inert(text: string): string {
  // The whole leading run goes, blanks included, so " =+A1" becomes "A1". Signs further inside
  // stay.
  return text.replace(/^[\s=+@-]+/, "").trim();
}
