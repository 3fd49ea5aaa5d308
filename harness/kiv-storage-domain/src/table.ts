import type { DomainStore } from "./domain-store.ts";
import { readRecord, type RecordPlace, storedFormOf } from "./records.ts";
import type { RecordSchema } from "./spec.ts";

/** Records by key. Reads answer from memory; writes settle when they are durable, and show only then. */
export class DomainTable<T> {
  private readonly store: DomainStore;
  private readonly name: string;
  private readonly schema: RecordSchema<T>;

  constructor(store: DomainStore, name: string, schema: RecordSchema<T>) {
    this.store = store;
    this.name = name;
    this.schema = schema;
  }

  get size(): number {
    return this.store.unit.records(this.name).size;
  }

  get(key: string): T | undefined {
    const stored = this.store.unit.records(this.name).get(key);
    return stored === undefined ? undefined : readRecord(this.placeOf(key), this.schema, stored);
  }

  /** In the order of their first insertion. */
  keys(): string[] {
    return [...this.store.unit.records(this.name).keys()];
  }

  entries(): [key: string, record: T][] {
    const records = [...this.store.unit.records(this.name)];
    return records.map(([key, stored]) => [key, readRecord(this.placeOf(key), this.schema, stored)]);
  }

  /** Replaces the record whole. */
  async put(key: string, record: T): Promise<void> {
    const stored = storedFormOf(this.placeOf(key), this.schema, record);
    await this.store.write(() => [{ kind: "put", table: this.name, key, record: stored }]);
  }

  /** Answers whether there was such a record. */
  async delete(key: string): Promise<boolean> {
    return (await this.deleteMany([key])) === 1;
  }

  /** Removes the records in one write and answers how many there were. */
  async deleteMany(keys: Iterable<string>): Promise<number> {
    const wanted = [...new Set(keys)];
    const changes = await this.store.write((unit) => {
      const records = unit.records(this.name);
      return wanted.filter((key) => records.has(key)).map((key) => ({ kind: "delete", table: this.name, key }));
    });
    return changes.length;
  }

  private placeOf(key: string): RecordPlace {
    return { domain: this.store.domain, table: this.name, key };
  }
}
