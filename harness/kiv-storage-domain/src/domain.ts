import type { DomainStore } from "./domain-store.ts";
import { GlobalRecord } from "./global-record.ts";
import type { DomainSpec, RecordSchema } from "./spec.ts";
import { DomainTable } from "./table.ts";

/** An open domain. Whoever opened it closes it. */
export class Domain<Tables, Global> {
  readonly global: GlobalRecord<Global>;
  private readonly store: DomainStore;
  private readonly schemas: DomainSpec<Tables, Global>["tables"];

  constructor(store: DomainStore, spec: DomainSpec<Tables, Global>) {
    this.store = store;
    this.schemas = spec.tables;
    this.global = new GlobalRecord(store, spec.global ?? undeclared);
  }

  table<Name extends keyof Tables & string>(name: Name): DomainTable<Tables[Name]> {
    return new DomainTable(this.store, name, this.schemas[name]);
  }

  /** Settles when all writes are done. */
  close(): Promise<void> {
    return this.store.close();
  }
}

const undeclared: RecordSchema<never> = {
  "~standard": { validate: () => ({ issues: [{ message: "the domain declares no global record" }] }) },
};
