import type { RecordsSealer } from "./records-sealer.ts";
import { upsert } from "./sql-dialect.ts";
import type { SqlParameter } from "./sql-driver.ts";
import { SqlDriverError } from "./sql-error.ts";
import { placesFor } from "./sql-text.ts";
import type { SyncDb, SyncStatement } from "./sync-db.ts";

/** The columns that records are filtered by. An absent value is stored as NULL. */
export type FilterColumns = Record<string, string | number | boolean | null | undefined>;

/** What each named column has to be; given a list, one of its members. */
export type RecordFilter<Columns> = { [Column in keyof Columns]?: Columns[Column] | readonly Columns[Column][] };

interface JsonRow {
  id: string;
  json: string;
}

interface OpenedRow<Item> extends JsonRow {
  record: Item | undefined;
}

/** Records as JSON in a table, one a row. What can't be opened with the present key is left out. */
export class StoredRecords<Item extends { id: string }, Columns extends FilterColumns> {
  private readonly db: SyncDb;
  private readonly sealer: RecordsSealer;
  private readonly table: string;
  private readonly columnsOf: (record: Item) => Columns;
  /** The filter columns as the schema has them: no name in a statement ever comes from a caller. */
  private readonly columns: string[];
  private readonly statements = new Map<string, SyncStatement<JsonRow>>();

  constructor(db: SyncDb, sealer: RecordsSealer, table: string, columnsOf: (record: Item) => Columns) {
    this.db = db;
    this.sealer = sealer;
    this.table = table;
    this.columnsOf = columnsOf;
    const columns = db.prepare<{ name: string }>("SELECT name FROM pragma_table_info(?)").all(table);
    this.columns = columns.map(({ name }) => name).filter((name) => name !== "id" && name !== "json");
  }

  put(record: Item): void {
    const { id } = record;
    const columns = Object.entries(this.columnsOf(record));
    for (const [name] of columns) this.assertColumn(name);
    const text = upsert(this.table, ["id"], [...columns.map(([name]) => name), "json"]);
    const values = columns.map(([, value]) => value ?? null);
    this.statement(text).run(id, ...values, this.sealer.enc(this.table, id, "json", record));
  }

  get(id: string): Item | undefined {
    const row = this.statement(`SELECT id, json FROM "${this.table}" WHERE id = ?`).get(id);
    return row && this.open(row);
  }

  /** The records that fit, in the order in which they were first stored. */
  list(filter: RecordFilter<Columns> = {}): Item[] {
    const conditions: string[] = [];
    const parameters: SqlParameter[] = [];
    for (const [name, wanted] of Object.entries(filter)) {
      if (wanted === undefined) continue;
      this.assertColumn(name);
      const values = (Array.isArray(wanted) ? wanted : [wanted]) as SqlParameter[];
      conditions.push(wanted === null ? `"${name}" IS NULL` : `"${name}" IN (${placesFor(values)})`);
      if (wanted !== null) parameters.push(...values);
    }
    return this.select(conditions.join(" AND ") || "TRUE", ...parameters);
  }

  /** The same by a condition in SQL, which must be the store's own text. */
  select(condition: string, ...parameters: SqlParameter[]): Item[] {
    return this.rows(condition, parameters).flatMap((row) => this.open(row) ?? []);
  }

  /**
   * A `select` for a list that is read again and again. Every call reads the rows, but opens only those that differ
   * from its last call's. The other records are handed out again, so nobody may change them.
   */
  rereader(condition: string): (...parameters: SqlParameter[]) => Readonly<Item>[] {
    let last = new Map<string, OpenedRow<Item>>();
    return (...parameters) => {
      const opened = this.rows(condition, parameters).map((row) => {
        const known = last.get(row.id);
        return known?.json === row.json ? known : { ...row, record: this.open(row) };
      });
      last = new Map(opened.map((row) => [row.id, row]));
      return opened.flatMap(({ record }) => record ?? []);
    };
  }

  remove(id: string): boolean {
    return this.statement(`DELETE FROM "${this.table}" WHERE id = ?`).run(id).changes > 0;
  }

  private rows(condition: string, parameters: SqlParameter[]): JsonRow[] {
    return this.statement(`SELECT id, json FROM "${this.table}" WHERE ${condition} ORDER BY rowid`).all(...parameters);
  }

  private open({ id, json }: JsonRow): Item | undefined {
    return this.sealer.dec(this.table, id, "json", json) as Item | undefined;
  }

  private assertColumn(name: string): void {
    if (this.columns.includes(name)) return;
    throw new SqlDriverError(`The table "${this.table}" has no column "${name}" to filter by.`, "invalid_input");
  }

  private statement(text: string): SyncStatement<JsonRow> {
    let statement = this.statements.get(text);
    if (!statement) {
      statement = this.db.prepare<JsonRow>(text);
      this.statements.set(text, statement);
    }
    return statement;
  }
}
