/*
 * Reads and replaces the one value a domain's unit holds outside its tables, with the schema
 * checked in both directions. A read answers at once from the unit, while a put is checked first
 * and then queued in the store.
 */
import type { DomainStore } from "./domain-store.ts";
import { readRecord, type RecordPlace, storedFormOf } from "./records.ts";
import type { RecordSchema } from "./spec.ts";

/** The one record that a domain keeps beside its tables. */
export class GlobalRecord<T> {
  private readonly store: DomainStore;
  private readonly schema: RecordSchema<T>;
  private readonly place: RecordPlace;

  constructor(store: DomainStore, schema: RecordSchema<T>) {
    this.store = store;
    this.schema = schema;
    this.place = { domain: store.domain, table: "", key: "" };
  }

  get(): T | undefined {
    const stored = this.store.unit.global;
    return stored === null ? undefined : readRecord(this.place, this.schema, stored);
  }

  /** Replaces the record whole. */
  async put(record: T): Promise<void> {
    // Copied before anything is awaited, so later changes by the caller don't reach the store.
    const value = storedFormOf(this.place, this.schema, record);
    await this.store.write(() => [{ kind: "global", value }]);
  }
}
