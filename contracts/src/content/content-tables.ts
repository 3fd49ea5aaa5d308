import { recordOf, textOf } from "../text/lenient.ts";

export interface ContentRow {
  id: string;
}

/** Rules that are data: they ship with the program, and a content update may replace them for one brand. */
export interface ContentTableFile<Row extends ContentRow = ContentRow> {
  table: string;
  rows: readonly Row[];
}

/** Gives a brand's own rows of a table, or nothing when it has none. */
export type ContentTableProvider = (table: string, brand?: string) => readonly unknown[] | undefined;

export interface ReadContentTableOptions {
  brand?: string;
  /** The owning library's test of a row. One row that fails it discards the provider's whole answer. */
  accepts?: (row: unknown) => boolean;
}

export class ContentTableError extends Error {
  override readonly name = "ContentTableError";
  readonly code = "invalid_input";
}

const builtinTables = new Map<string, ContentTableFile>();
const registrations = new Set<{ provider: ContentTableProvider }>();

export function contentTableProblem(rows: unknown): string | undefined {
  if (!Array.isArray(rows)) return "rows 不是数组";
  const seen = new Set<string>();
  for (const [index, row] of rows.entries()) {
    const id = textOf(recordOf(row).id);
    if (!id.trim()) return `第 ${index + 1} 行没有 id`;
    if (seen.has(id)) return `id 重名：${id}`;
    seen.add(id);
  }
  return undefined;
}

/** Declares a table that ships with the program. A later one of the same name replaces it. */
export function builtinContentTable<Row extends ContentRow>(file: ContentTableFile<Row>): ContentTableFile<Row> {
  if (!textOf(recordOf(file).table).trim()) throw new ContentTableError("内容表缺 table 名");
  const problem = contentTableProblem(file.rows);
  if (problem) throw new ContentTableError(`内容表 ${file.table}：${problem}`);
  builtinTables.set(file.table, file);
  return file;
}

export function builtinContentTableRows(table: string): readonly ContentRow[] | undefined {
  return builtinTables.get(table)?.rows;
}

/** Adds a provider for the whole process, after the others. Its server calls the result when it closes. */
export function addContentTableProvider(provider: ContentTableProvider): () => void {
  const registration = { provider };
  registrations.add(registration);
  return () => void registrations.delete(registration);
}

/** The rows to use: the first sound answer of a provider, else the file's own. */
export function readContentTable<Row extends ContentRow>(
  file: ContentTableFile<Row>,
  { brand, accepts = () => true }: ReadContentTableOptions = {},
): readonly Row[] {
  for (const { provider } of registrations) {
    try {
      const rows = provider(file.table, brand);
      if (rows && !contentTableProblem(rows) && rows.every((row) => accepts(row))) return rows as readonly Row[];
    } catch {
      // A broken update must not stop the feature that reads the table: the next provider or the built-in rows serve.
    }
  }
  return file.rows;
}
