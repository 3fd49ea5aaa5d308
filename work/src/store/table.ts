import type { FilterColumns, SqlParameter, Store, StoredRecords } from "@plenvaro/core";

/** A piece of the store's own SQL, with the values that it binds. */
export type Condition = readonly [sql: string, ...parameters: SqlParameter[]];

/** What a filter leaves open is no condition. */
export type Conditions = readonly (Condition | false | undefined)[];

export function equals(column: string, value: string | boolean | undefined): Condition | undefined {
  return value === undefined ? undefined : [`${column} = ?`, value];
}

export function among(column: string, values: readonly string[] | undefined): Condition | undefined {
  return values && [`${column} IN (SELECT value FROM json_each(?))`, JSON.stringify(values)];
}

/** NULL for a time that doesn't parse, so that no comparison with it holds. */
export function millisecondsOf(time: string | undefined): number | null {
  const ms = Date.parse(time ?? "");
  return Number.isNaN(ms) ? null : ms;
}

/** Records as JSON, one a row, which the database filters, orders and cuts before any of them is opened. */
export class Table<Item extends { id: string }> {
  private readonly file: Store;
  private readonly name: string;
  private readonly records: StoredRecords<Item, FilterColumns>;

  constructor(file: Store, name: string, columnsOf: (record: Item) => FilterColumns) {
    this.file = file;
    this.name = name;
    this.records = file.records(name, columnsOf);
  }

  /** A record that is there already keeps its row. */
  put(record: Item): void {
    this.records.put(record);
  }

  get(id: string): Item | undefined {
    return this.records.get(id);
  }

  /** What can't be opened with the present key is left out. */
  list(conditions: Conditions, order: string, limit?: number): Item[] {
    const { file, name } = this;
    return this.rows<{ id: string; json: string }>(`SELECT id, json FROM ${name}`, conditions, order, limit).flatMap(
      ({ id, json }) => (file.sealer.dec(name, id, "json", json) as Item | undefined) ?? [],
    );
  }

  rows<Row>(select: string, conditions: Conditions, order: string, limit?: number): Row[] {
    const given = conditions.filter((condition) => !!condition);
    const text = `${select} WHERE ${given.map(([sql]) => `(${sql})`).join(" AND ")} ORDER BY ${order}`;
    const values = given.flatMap(([, ...parameters]) => parameters);
    // To sort under a limit, even one of -1, SQLite sets up a temporary table.
    if (limit === undefined) return this.file.prepare<Row>(text).all(...values);
    return this.file.prepare<Row>(`${text} LIMIT ?`).all(...values, limit);
  }
}
